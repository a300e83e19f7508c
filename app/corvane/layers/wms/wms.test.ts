import { expect, it, vi } from 'vitest'
import Extent from '../../geometry/Extent'
import { load } from '../../geometry/projection'
import SpatialReference from '../../SpatialReference'
import { fetchImage } from '../images'
import WMSLayer from '../WMSLayer'
import isNorthFirst from './axes'
import { parseCapabilities } from './capabilities'
import findLeastDistorted from './findLeastDistorted'

const capabilities = `<WMS_Capabilities version="1.3.0" xmlns="http://www.opengis.net/wms" xmlns:xlink="http://www.w3.org/1999/xlink">
  <Service><Title>Weather</Title><AccessConstraints>NONE</AccessConstraints></Service>
  <Capability><Request><GetMap><Format>image/png</Format><DCPType><HTTP><Get>
    <OnlineResource xlink:href="https://example.org/wms?key=1&amp;"/></Get></HTTP></DCPType></GetMap></Request>
    <Layer><Title>All</Title><CRS>EPSG:4326</CRS><CRS>EPSG:3857</CRS>
      <EX_GeographicBoundingBox><westBoundLongitude>-10</westBoundLongitude><eastBoundLongitude>20</eastBoundLongitude>
        <southBoundLatitude>30</southBoundLatitude><northBoundLatitude>60</northBoundLatitude></EX_GeographicBoundingBox>
      <Layer><Name>group</Name><Title>Group</Title>
        <Layer queryable="1"><Name>rain</Name><Title>Rain</Title><Style><LegendURL>
          <OnlineResource xlink:href="https://example.org/rain.png"/></LegendURL></Style></Layer></Layer>
      <Layer><Name>wind</Name><CRS>EPSG:25832</CRS></Layer>
    </Layer></Capability></WMS_Capabilities>`

it('layers inherit coordinate systems and extents', () => {
  const description = parseCapabilities(capabilities)
  expect(description).toMatchObject({
    title: 'Weather',
    copyright: '',
    getMapURL: 'https://example.org/wms?key=1&',
  })
  expect(description.layerInfos).toMatchObject([
    { name: 'rain', legendURL: 'https://example.org/rain.png', spatialReferences: [4326, 3857] },
    { name: 'wind', title: 'wind', spatialReferences: [4326, 3857, 25832], extent: { xmin: -10, ymax: 60 } },
  ])
  expect(() => parseCapabilities('<html/>')).toThrow('not return WMS capabilities')
})

const bounds = [-10, 30, 20, 60] as const
it.each([
  ['1.3.0', 4326, 'EPSG:4326', '30,-10,60,20'],
  ['1.3.0', 102100, 'EPSG:3857', '-10,30,20,60'],
  ['1.1.1', 4326, 'EPSG:4326', '-10,30,20,60'],
])(
  'requests of WMS version %s have the right order of coordinates in system %i',
  (version, wkid, name, bbox) => {
    const layer = new WMSLayer('https://example.org/wms', {
      resourceInfo: parseCapabilities(capabilities),
      version,
    })
    expect(layer.loaded).toBe(true)
    let imageUrl = ''
    layer.getImageUrl(new Extent(...bounds, wkid), 300, 300, (url) => (imageUrl = url!))
    const { searchParams } = new URL(imageUrl)
    expect(searchParams.get('key')).toBe('1')
    expect(searchParams.get('BBOX')).toBe(bbox)
    expect(searchParams.get('CRS') ?? searchParams.get('SRS')).toBe(name)
    expect(searchParams.get('LAYERS')).toBe('rain,wind')
    layer.setVisibleLayers([])
    layer.getImageUrl(new Extent(...bounds, wkid), 300, 300, (url) => (imageUrl = String(url)))
    expect(imageUrl).toBe('null')
    layer.setVisibleLayers(['group'])
    expect(layer.visibleLayers).toEqual(['rain'])
  },
)

it('layers are drawn in the stored order, or else in the order of the service', () => {
  const description = parseCapabilities(capabilities)
  const layerInfos = ['relief', 'land', 'roads', 'names'].map((name) => ({ name }))
  const open = (visibleLayers?: string[]) =>
    new WMSLayer('https://example.org/wms', {
      resourceInfo: { ...description, layerInfos },
      ...(visibleLayers && { visibleLayers }),
    })
  const plain = open()
  expect(plain.visibleLayers).toEqual(['relief', 'land', 'roads', 'names'])
  // Lists of layers show the top one first.
  expect(plain.layerInfos.map(({ name }) => name)).toEqual(['names', 'roads', 'land', 'relief'])
  plain.setVisibleLayers(['names', 'relief'])
  expect(plain.visibleLayers).toEqual(['relief', 'names'])
  const stored = open(['names', 'relief'])
  stored.setVisibleLayers(['relief', 'land', 'names'])
  expect(stored.visibleLayers).toEqual(['names', 'land', 'relief'])
})

it.each([
  [3879, true],
  [5186, true],
  [4258, true],
  [4647, false],
  [25832, false],
  [3031, false],
  [32661, true],
])('the order of axes is known for system %i', (wkid, expected) => expect(isNorthFirst(wkid)).toBe(expected))

it('images use the coordinate system that distorts them least', async () => {
  const systems = [{ wkid: 4326 }, { wkid: 25833 }, { wkid: 3857 }, { wkid: 31467 }]
  await load(...systems, { wkid: 25832 })
  const findBest = (wkid: number, ...area: [number, number, number, number]) =>
    findLeastDistorted(systems, new Extent(...area, 4326), new SpatialReference(wkid))?.wkid
  expect(findBest(25832, 8, 50, 9, 51)).toBe(31467)
  expect(findBest(102100, -170, -80, 170, 80)).toBe(3857)
  expect(findBest(4258, -10, 30, 30, 60)).toBe(4326)
})

it('if a service returns an error instead of an image, its message is reported', async () => {
  const report = `<?xml version='1.0'?>
    <ServiceExceptionReport version="1.3.0" xmlns="http://www.opengis.net/ogc">
    <ServiceException code="LayerNotDefined">
    Failed to draw layer named &#39;roads&#39;.\n</ServiceException></ServiceExceptionReport>`
  const responses = [200, 400].map(
    (status) => new Response(report, { status, headers: { 'content-type': 'text/xml' } }),
  )
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => responses.shift()!)
  for (const _ of [200, 400])
    await expect(fetchImage('/wms', new AbortController().signal)).rejects.toThrow(/^Failed .* 'roads'\.$/)
  vi.restoreAllMocks()
})
