import { expect, it, vi } from 'vitest'
import CorvaneMap from '../../map'
import type UniqueValueRenderer from '../../renderers/UniqueValueRenderer'
import TimeExtent from '../../TimeExtent'
import KMLLayer from '../KMLLayer'
import OpenStreetMapLayer from '../OpenStreetMapLayer'
import { decodeXml } from '../xml'
import parseKML, { type KMLPlacemark } from './document'
import finishIcons from './finishIcons'
import areas from './fixtures/areas.kmz?url'
import { contentOf } from './popup'
import readKML from './read'
import { parsePositions } from './shapes'
import symbolOf from './symbolOf'

const text = `<?xml version="1.0"?>
<kml xmlns="http://www.opengis.net/kml/2.2"><Document><name>Walks</name>
  <Style id="plain"><LineStyle><color>7f0000ff</color><width>3</width></LineStyle>
    <IconStyle><scale>0.5</scale><Icon><href>tree.png</href></Icon></IconStyle></Style>
  <StyleMap id="mapped"><Pair><key>highlight</key><styleUrl>#none</styleUrl></Pair>
    <Pair><key>normal</key><styleUrl>#plain</styleUrl></Pair></StyleMap>
  <Folder><name>North</name><visibility>0</visibility>
    <Placemark id="p1"><name>Path</name><styleUrl>#mapped</styleUrl>
      <ExtendedData><Data name="length"><value>12</value></Data></ExtendedData>
      <TimeStamp><when>2020-05-01T00:00:00Z</when></TimeStamp>
      <MultiGeometry><LineString><coordinates>1,2,0 3,4,0</coordinates></LineString>
        <Point><coordinates> 5,6 </coordinates></Point></MultiGeometry></Placemark>
  </Folder>
  <Placemark><name>Lake</name><Polygon>
    <outerBoundaryIs><LinearRing><coordinates>0,0 9,0 9,9 0,9 0,0</coordinates></LinearRing></outerBoundaryIs>
    <innerBoundaryIs><LinearRing><coordinates>1,1 2,1 2,2 1,2 1,1</coordinates></LinearRing></innerBoundaryIs>
  </Polygon></Placemark>
  <GroundOverlay><Icon><href>old.jpg</href></Icon><LatLonBox><north>2</north><south>1</south><east>-179</east><west>179</west></LatLonBox></GroundOverlay>
  <NetworkLink><Link><href>more.kml</href></Link></NetworkLink>
</Document></kml>`

it('reads folders, shapes, styles, images, and links', () => {
  const kml = parseKML(text, (href) => `base/${href}`)
  expect(kml).toMatchObject({
    name: 'Walks',
    folders: [{ name: 'North', visible: false, parent: -1 }],
    overlays: [{ href: 'base/old.jpg', box: { xmin: 179, ymin: 1, xmax: 181, ymax: 2 } }],
    links: [{ href: 'base/more.kml', refreshInterval: 0 }],
  })
  const [path, lake] = kml.placemarks
  expect(path).toMatchObject({
    folder: kml.folders[0]!.id,
    data: { length: '12' },
    time: [Date.UTC(2020, 4, 1), Date.UTC(2020, 4, 1)],
    style: { lineColor: [255, 0, 0, 127], lineWidth: 3, icon: { href: 'base/tree.png', scale: 0.5 } },
  })
  expect(path!.shapes).toEqual([
    { type: 'point', points: [[5, 6]] },
    { type: 'polyline', parts: [[[1, 2], [3, 4]]] }, // biome-ignore format: two positions
  ])
  // The outer ring runs clockwise, the hole the other way.
  const [outer, hole] = (lake!.shapes[0] as { parts: number[][][] }).parts
  expect(outer!.slice(0, 2)).toEqual([[0, 0], [0, 9]]) // biome-ignore format: two positions
  expect(hole!.slice(0, 2)).toEqual([[1, 1], [2, 1]]) // biome-ignore format: two positions
})

it('reads untidy coordinates, hot spots in pixels, balloon texts, and rotated images', async () => {
  const canvas = new OffscreenCanvas(64, 32)
  canvas.getContext('2d')
  const icon = URL.createObjectURL(await canvas.convertToBlob())
  const { placemarks, overlays } = parseKML(
    `<kml><Document><TimeSpan><end>2020-06-01</end></TimeSpan>
      <Placemark><Style><IconStyle><Icon><href>${icon}</href></Icon><hotSpot x="16" y="8" xunits="pixels" yunits="insetPixels"/></IconStyle>
        <BalloonStyle><text><![CDATA[$[TrailId/Len] km $[description] <a href="$[Web site]"><img src="$[Photo]"></a>]]></text></BalloonStyle></Style>
        <description><![CDATA[<img alt="" src='a b.jpg'><a href="mailto:a@b.c">]]></description>
        <ExtendedData><SchemaData schemaUrl="#TrailId"><SimpleData name="Len">7</SimpleData></SchemaData>
          <Data name="Web site"><value>https://b.test/</value></Data><Data name="Photo"><value>c.jpg</value></Data></ExtendedData>
        <Point><coordinates> 12, 50, 0 </coordinates></Point>
        <LineString><coordinates>
          10,50,0,
          11,51,0,
        </coordinates></LineString></Placemark>
      <GroundOverlay><drawOrder>2</drawOrder><Icon><href>a.png</href></Icon><LatLonBox><north>61</north><south>59</south><east>12</east><west>8</west><rotation>90</rotation></LatLonBox></GroundOverlay>
      <GroundOverlay><Icon><href>b.png</href></Icon><gx:LatLonQuad xmlns:gx="g"><coordinates>0,0 4,1 5,5 1,3</coordinates></gx:LatLonQuad></GroundOverlay>
    </Document></kml>`,
    (href) => (href.startsWith('blob:') ? href : new URL(href, 'https://a.test/maps/').href),
  )
  const [trail] = placemarks
  expect(trail!.shapes).toEqual([
    { type: 'point', points: [[12, 50]] },
    { type: 'polyline', parts: [[[10, 50], [11, 51]]] }, // biome-ignore format: two positions
  ])
  expect(trail!.time).toEqual([null, new Date(2020, 5, 1).getTime()])
  expect(contentOf(trail!)).toBe(
    '7 km <img alt="" src="https://a.test/maps/a%20b.jpg"><a href="mailto:a@b.c"> <a href="https://b.test/"><img src="https://a.test/maps/c.jpg"></a>',
  )
  await finishIcons(placemarks)
  expect(trail!.style.icon!.hotSpot).toMatchObject({ x: 0.25, y: 0.75 })
  URL.revokeObjectURL(icon)
  // This far north, the box is a square on the ground, so a quarter turn only moves each corner to the next.
  const [rotated, distorted] = overlays
  expect(rotated!.order).toBe(2)
  for (const [index, [x, y]] of [
    [12, 59],
    [12, 61],
    [8, 61],
    [8, 59],
  ].entries()) {
    expect(rotated!.corners![index]![0]).toBeCloseTo(x!)
    expect(rotated!.corners![index]![1]).toBeCloseTo(y!)
  }
  expect(distorted!.box).toEqual({ xmin: 0, ymin: 0, xmax: 5, ymax: 5 })
})

it.each(['<a ', '<img src="', '<a href=', '$[', ' '])(
  'reads a long text of repeated %j without delay',
  (unit) => {
    const text = unit.repeat(1_000_000 / unit.length)
    const begin = performance.now()
    const style = { balloonText: text, resolve: String }
    contentOf({ name: '', description: '', snippet: '', style, data: {} } as unknown as KMLPlacemark)
    parsePositions(text)
    expect(performance.now() - begin).toBeLessThan(5000)
  },
)

it('keeps the last content of a link that no longer works, and reports the error', async () => {
  const createPlacemark = (name: string) =>
    `<kml><Placemark><name>${name}</name><Point><coordinates>1,1</coordinates></Point></Placemark></kml>`
  let getLinkedResponse: () => Response | Promise<Response> = () => new Response('', { status: 500 })
  const fetchSpy = vi
    .spyOn(window, 'fetch')
    .mockImplementation(async (url) =>
      String(url).includes('more.kml')
        ? getLinkedResponse()
        : new Response(
            '<kml><NetworkLink><name>More</name><Link><href>more.kml</href></Link></NetworkLink></kml>',
          ),
    )
  const layer = new KMLLayer('/files/links.kml')
  const names = () =>
    layer.getLayers().flatMap(({ graphics }) => graphics.map((graphic) => graphic.attributes['name']))
  const refreshWith = async (getResponse: typeof getLinkedResponse) => {
    getLinkedResponse = getResponse
    const updateEnd = new Promise((resolve) => layer.once('update-end', resolve))
    layer.refresh()
    await updateEnd
    await new Promise((resolve) => setTimeout(resolve))
    return [layer.drawingError, names()]
  }
  await expect.poll(() => layer.drawingError).toMatch(/^More: /)
  expect(await refreshWith(() => new Response(createPlacemark('Hut')))).toEqual([null, ['Hut']])
  expect(await refreshWith(() => new Response('<html/>'))).toEqual([
    expect.stringMatching(/^More: /),
    ['Hut'],
  ])
  expect([layer.isIncomplete, fetchSpy.mock.calls.length]).toEqual([true, 6])
  expect(await refreshWith(() => new Response(createPlacemark('Inn')))).toEqual([null, ['Inn']])
  // If the server still hasn't responded at the next refresh, it isn't asked again, and the last content stays.
  let respond = (_: Response) => {}
  const lateRefresh = refreshWith(() => new Promise<Response>((resolve) => (respond = resolve)))
  await expect.poll(() => fetchSpy.mock.calls.length).toBe(10)
  layer.refresh()
  await new Promise((resolve) => setTimeout(resolve))
  expect([fetchSpy.mock.calls.length, names()]).toEqual([10, ['Inn']])
  respond(new Response(createPlacemark('Pub')))
  expect(await lateRefresh).toEqual([null, ['Pub']])
  fetchSpy.mockRestore()
})

it('reads linked documents in an archive, and the styles that they share', async () => {
  const { document, release } = await readKML(areas)
  const [area, line] = document.placemarks.toSorted((a, b) => a.folder - b.folder)
  expect(area!.style.fillColor).toEqual([0, 128, 0, 102])
  expect(symbolOf('polygon', area!.style).color!.a).toBeCloseTo(0.4)
  expect(symbolOf('polyline', line!.style).color!.toRgba()).toEqual([0, 0, 255, 128 / 255])
  release()
})

it.each([
  ['ISO-8859-1', 'iso-8859-1', [0xc4]],
  ['windows-1251', 'windows-1251', [0xc4]],
  ['utf-16', 'utf-8', [0xc3, 0x84]],
  ['no such', 'utf-8', [0xc3, 0x84]],
])('decodes a document that declares the encoding %s', (declared, actual, bytes) => {
  const start = new TextEncoder().encode(`<?xml version="1.0" encoding="${declared}"?><kml>`)
  const letter = new TextDecoder(actual).decode(new Uint8Array(bytes))
  expect(decodeXml(new Uint8Array([...start, ...bytes]).buffer).slice(-1)).toBe(letter)
})

it("rejects documents that aren't KML", () => {
  expect(() => parseKML('<html><body>Not found</body></html>', String)).toThrow('a KML')
  expect(() => parseKML(text.slice(0, 500), String)).toThrow('a KML')
})

it('colors icons', async () => {
  const canvas = new OffscreenCanvas(4, 4)
  const context = canvas.getContext('2d')!
  context.fillStyle = 'white'
  context.fillRect(0, 0, 2, 4)
  const icon = URL.createObjectURL(await canvas.convertToBlob())
  const { placemarks } = parseKML(
    `<kml><Placemark><Style><IconStyle><color>ff3c8c28</color><Icon><href>${icon}</href></Icon></IconStyle></Style>
      <Point><coordinates>1,1</coordinates></Point></Placemark></kml>`,
    String,
  )
  await finishIcons(placemarks)
  const image = new Image()
  image.src = placemarks[0]!.style.icon!.href
  await image.decode()
  context.clearRect(0, 0, 4, 4)
  context.drawImage(image, 0, 0)
  expect([...context.getImageData(1, 1, 1, 1).data]).toEqual([0x28, 0x8c, 0x3c, 255])
  expect(context.getImageData(3, 1, 1, 1).data[3]).toBe(0)
  URL.revokeObjectURL(icon)
})

it('adds a feature layer for each type of shape to the map, and shows and hides folders', async () => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  const map = new CorvaneMap(container, { center: [5, 5], zoom: 3 })
  map.addLayer(new OpenStreetMapLayer({ tileServers: ['data:image/png;base64,'] }))
  const url = URL.createObjectURL(new Blob([text.replace(/<NetworkLink>.*<.NetworkLink>/, '')]))
  const layer = new KMLLayer(url, { id: 'walks' })
  map.addLayer(layer)
  await expect.poll(() => layer.loaded).toBe(true)
  expect(layer.name).toBe('Walks')
  const layers = layer.getLayers()
  expect(layers.map((inner) => inner.geometryType)).toEqual([
    'corvaneGeometryPolygon',
    'corvaneGeometryPolyline',
    'corvaneGeometryPoint',
  ])
  expect(layers.map(({ name }) => name)).toEqual(['Walks - Areas', 'Walks - Lines', 'Walks - Points'])
  // Legends show the same symbols as the map.
  const legends = layers.map((inner) => (inner.renderer as UniqueValueRenderer).infos)
  expect(legends.map((infos) => infos.map(({ label }) => label))).toEqual([['Lake'], ['Path'], ['Path']])
  expect(legends[1]![0]!.symbol).toBe(layers[1]!.graphics[0]!.symbol)
  expect(map.graphicsLayerIds).toEqual(layers.map((inner) => inner.id))
  expect(layer.initialExtent).toMatchObject({ xmin: 0, ymin: 0, xmax: 9, ymax: 9 })

  const [folder] = layer.folders
  const path = layer.getFeature(folder!.featureInfos[0]!)!
  expect(path.attributes).toMatchObject({ name: 'Path', length: '12' })
  expect(path.visible).toBe(false)
  layer.setFolderVisibility(folder!, true)
  expect(path.visible).toBe(true)

  // The lake has no time, so it is always visible.
  const countShown = () =>
    layers.flatMap((inner) => inner.graphics.filter((graphic) => inner._getSymbol(graphic)).length)
  expect(layers[2]!.timeInfo!.timeExtent!.startTime!.getTime()).toBe(Date.UTC(2020, 4, 1))
  map.setTimeExtent(new TimeExtent(new Date(2021, 0, 1), new Date(2022, 0, 1)))
  expect(countShown()).toEqual([1, 0, 0])
  map.setTimeExtent(null)
  expect(countShown()).toEqual([1, 1, 1])

  layer.hide()
  expect(layers.every((inner) => inner.suspended)).toBe(true)
  map.removeLayer(layer)
  expect(map.graphicsLayerIds).toEqual([])
  map.destroy()
  container.remove()
  URL.revokeObjectURL(url)
})
