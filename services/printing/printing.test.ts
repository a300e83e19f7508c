import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import geodesic from 'geographiclib-geodesic'
import { describe, expect, inject, test, vi } from 'vitest'
import readLayouts from './layouts'

const root = inject('services')
const services = `${root}/server/rest/services`
const tools = `${services}/Utilities/PrintingTools/GPServer`
const mercator = { wkid: 102100, latestWkid: 3857 }
const red = [255, 0, 0, 255]
const blue = [0, 0, 255, 255]

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
type Json = any

async function post(url: string, parameters: Record<string, string>): Promise<Json> {
  const body = new URLSearchParams({ f: 'json', ...parameters })
  return (await fetch(url, { method: 'POST', body })).json()
}

interface PrintOptions {
  format?: string
  layout?: string
  extent?: object
  layers?: object[]
  /** More members of the map's JSON. */
  map?: object
  options?: object
}

/** By default, prints Europe as a small image. */
function print({ format = 'PNG32', layout = 'MAP_ONLY', extent, layers = [], map, options }: PrintOptions) {
  const definition = {
    mapOptions: {
      extent: { xmin: -1e6, ymin: 4e6, xmax: 3e6, ymax: 8e6, spatialReference: mercator, ...extent },
      showAttribution: false,
      ...options,
    },
    operationalLayers: layers,
    exportOptions: { outputSize: [400, 400], dpi: 96 },
    ...map,
  }
  return post(`${tools}/Export%20Web%20Map%20Task/execute`, {
    Format: format,
    Layout_Template: layout,
    Web_Map_as_JSON: JSON.stringify(definition),
  })
}

async function fileOf(response: Json): Promise<Buffer> {
  expect(response).toMatchObject({ results: [{ paramName: 'Output_File', dataType: 'GPDataFile' }] })
  const file = await fetch(response.results[0].value.url)
  expect(file.status).toBe(200)
  return Buffer.from(await file.arrayBuffer())
}

async function loadPixels(response: Json) {
  const image = await loadImage(await fileOf(response))
  const { width, height } = image
  const context = createCanvas(width, height).getContext('2d')
  context.drawImage(image, 0, 0)
  const { data } = context.getImageData(0, 0, width, height)
  const at = (x: number, y: number) => [...data.subarray(4 * (y * width + x), 4 * (y * width + x) + 4)]
  /** The center of all pixels with this color. */
  const centerOf = (color: number[]) => {
    let [count, x, y] = [0, 0, 0]
    for (let i = 0; i < data.length; i += 4) {
      if (color.some((value, channel) => data[i + channel] !== value)) continue
      count++
      x += (i / 4) % width
      y += Math.floor(i / 4 / width)
    }
    return [x / count, y / count]
  }
  return { width, height, at, centerOf }
}

const dot = (color: number[]) => ({ type: 'corvaneSMS', style: 'corvaneSMSCircle', color, size: 6 })
const drawing = (features: object[], properties: object = {}) => ({
  id: 'drawing',
  featureCollection: { layers: [{ layerDefinition: {}, featureSet: { features } }] },
  ...properties,
})
const square = (x: number, y: number, side: number) => ({ xmin: x, ymin: y, xmax: x + side, ymax: y + side })
const area = (color: number[]) => ({ type: 'corvaneSFS', style: 'corvaneSFSSolid', color })
const countries = (layerDefinition: object, properties: object = {}) => ({
  id: 'world',
  title: 'World',
  url: `${services}/World/MapServer`,
  visibleLayers: [2],
  layers: [{ id: 2, layerDefinition }],
  ...properties,
})
const solidFill = (color: number[]) => ({
  drawingInfo: { renderer: { type: 'simple', symbol: area(color) }, showLabels: false },
})

test.each([
  ['Web Mercator in the far north', 102100, [1_180_000, 8_390_000], 25],
  ['Web Mercator at the equator', 102100, [0, 0], 25],
  ['a UTM zone', 32632, [600_000, 6_650_000], 25],
])('distances on paper match the scale: %s', async (_, wkid, [x, y], length) => {
  // The distance is 25 millimeters at 1:20,000.
  const [scale, dpi] = [20_000, 254]
  const [longitude, latitude] = (await toDegrees(x, y, wkid)) as [number, number]
  // The page sends the scale on its screen, which is true at the equator.
  const stretch = wkid === 102100 ? 1 / Math.cos((latitude * Math.PI) / 180) : 1
  const view = {
    extent: { xmin: x, ymin: y, xmax: x, ymax: y, spatialReference: { wkid } },
    options: { scale: scale * stretch },
  }
  const options = { map: { exportOptions: { outputSize: [600, 600], dpi } } }
  for (const [axis, azimuth] of [90, 0].entries()) {
    const ends = [length / 2, -length / 2].map((millimeters) => {
      const { lon2, lat2 } = geodesic.Geodesic.WGS84.Direct(
        latitude,
        longitude,
        azimuth,
        (millimeters * scale) / 1000,
      )
      return { x: lon2!, y: lat2!, spatialReference: { wkid: 4326 } }
    })
    const features = ends.map((geometry, index) => ({ geometry, symbol: dot(index ? blue : red) }))
    const { centerOf } = await loadPixels(await print({ ...view, ...options, layers: [drawing(features)] }))
    const measured = (Math.abs(centerOf(red)[axis] - centerOf(blue)[axis]) / dpi) * 25.4
    expect(Math.abs(measured - length)).toBeLessThan(0.2)
  }
})

async function toDegrees(x: number, y: number, wkid: number): Promise<number[]> {
  const { geometries } = await post(`${services}/Utilities/Geometry/GeometryServer/project`, {
    geometries: `${x},${y}`,
    inSR: String(wkid),
    outSR: '4326',
  })
  return [geometries[0].x, geometries[0].y]
}

describe('printed layers', () => {
  const france = [150, 245] as const
  const spain = [65, 340] as const
  const sea = [20, 200] as const

  test('layers have the order, filters, symbols, and opacity of the request', async () => {
    const layers = [
      countries(solidFill(red)),
      countries({ ...solidFill(blue), definitionExpression: "NAME = 'Spain'" }, { id: 'spain' }),
      drawing([{ geometry: square(0, 5.2e6, 1e6), symbol: area([0, 255, 0, 255]) }], { opacity: 0.5 }),
      drawing([{ geometry: square(-1e6, 4e6, 4e6), symbol: area(red) }], { minScale: 1000 }),
    ]
    const { at } = await loadPixels(await print({ layers }))
    expect(at(...spain)).toEqual(blue)
    expect(at(...sea)).toEqual([255, 255, 255, 255])
    const [r, g, b] = at(...france)
    expect([Math.abs(r - 127) < 2, Math.abs(g - 128) < 2, b]).toEqual([true, true, 0])
  })

  test('layers of other servers are printed from their images, tiles, and features', async () => {
    const otherServer = `${root}/switch/late:1/server/rest/services`
    const clause = { ...solidFill(red), definitionExpression: "NAME = 'France'" }
    const tiled = {
      id: 'light',
      url: `${otherServer}/Light/MapServer`,
      layerType: 'OrluneTiledMapServiceLayer',
    }
    const imageLayer = countries(clause, { url: `${otherServer}/World/MapServer` })
    const features = { id: 'f', url: `${otherServer}/World/MapServer/2`, layerDefinition: clause }
    const ground = await loadPixels(await print({ layers: [tiled] }))
    for (const layer of [imageLayer, features]) {
      const { at } = await loadPixels(await print({ layers: [tiled, layer] }))
      expect(at(...france)).toEqual(red)
      expect(at(...spain)).toEqual(ground.at(...spain))
    }
  })

  test('tiles are requested by the names of their levels', async () => {
    const namedLevels = {
      id: 'named',
      type: 'WebTiledLayer',
      templateUrl: `${services}/Light/MapServer/tile/{level}/{row}/{col}`,
      tileInfo: {
        ...{ rows: 256, cols: 256, origin: { x: -20037508.342787, y: 20037508.342787 } },
        lods: [{ level: 0, levelValue: '4', resolution: 156543.033928 / 2 ** 4 }],
      },
    }
    const light = { id: 'light', url: `${services}/Light/MapServer`, layerType: 'OrluneTiledMapServiceLayer' }
    const otherServer = { ...light, url: light.url.replace(root, `${root}/switch/late:1`) }
    const [direct, relayed] = [
      await loadPixels(await print({ layers: [namedLevels] })),
      await loadPixels(await print({ layers: [otherServer] })),
    ]
    for (const [x, y] of [france, spain, sea]) expect(direct.at(x, y)).toEqual(relayed.at(x, y))
    const missing = { ...namedLevels, id: 'lost', templateUrl: `${root}/nothing/{level}/{row}/{col}` }
    const { messages } = await print({ layers: [missing, light] })
    expect(JSON.stringify(messages)).toContain('is missing from the map. Its server returned status 404.')
  })

  test('a layer on one side of a swipe ends where it does on the screen', async () => {
    const { at } = await loadPixels(
      await print({ layers: [countries(solidFill(red), { clip: { xmax: 0 } })] }),
    )
    expect([at(...spain), at(...france)]).toEqual([red, [255, 255, 255, 255]])
  })

  test('small markers stay above large ones, as on the page', async () => {
    const symbols = [
      { ...dot(red), size: 60 },
      { ...dot(blue), size: 20 },
    ]
    const renderer = {
      type: 'classBreaks',
      field: 'N',
      minValue: 0,
      classBreakInfos: symbols.map((symbol, index) => ({ classMaxValue: 2 - index, symbol })),
    }
    const layerDefinition = {
      geometryType: 'corvaneGeometryPoint',
      drawingInfo: { renderer: { ...renderer, classBreakInfos: renderer.classBreakInfos.toReversed() } },
    }
    const features = [2, 1].map((N) => ({ geometry: { x: 1e6, y: 6e6 }, attributes: { N } }))
    const layer = {
      id: 'marks',
      featureCollection: { layers: [{ layerDefinition, featureSet: { features } }] },
    }
    const { at } = await loadPixels(await print({ layers: [layer] }))
    expect([at(200, 200), at(225, 200)]).toEqual([blue, red])
  })

  test("labels are in full color above all layers that the page draws, and don't overlap", async () => {
    const labeledLayer = (N: string, color: number[], properties: object) => {
      const symbol = { type: 'corvaneTS', color, font: { size: 60, weight: 'bold' } }
      const layerDefinition = {
        geometryType: 'corvaneGeometryPolygon',
        fields: [{ name: 'N', type: 'corvaneFieldTypeString' }],
        drawingInfo: {
          renderer: { type: 'simple', symbol: area([0, 0, 0, 0]) },
          labelingInfo: [{ labelExpression: '[N]', symbol }],
        },
      }
      const features = [{ geometry: square(-5e5, 4.5e6, 3e6), attributes: { N } }]
      return { featureCollection: { layers: [{ layerDefinition, featureSet: { features } }] }, ...properties }
    }
    const lower = labeledLayer('HHH', red, { id: 'lower', opacity: 0.3 })
    const cover = drawing([{ geometry: square(-1e6, 4e6, 4e6), symbol: area([0, 255, 0, 255]) }])
    const covered = await loadPixels(await print({ layers: [lower, cover] }))
    expect(covered.centerOf(red)[0]).toBeCloseTo(200, -1)
    const withSketch = await loadPixels(await print({ layers: [lower, { ...cover, isSketch: true }] }))
    expect(withSketch.centerOf(red)[0]).toBeNaN()
    const both = await loadPixels(
      await print({ layers: [lower, labeledLayer('III', blue, { id: 'upper' })] }),
    )
    expect([both.centerOf(red)[0], Math.round(both.centerOf(blue)[0] / 10)]).toEqual([NaN, 20])
  })

  test('vector tiles are drawn in their style, and reported as missing without one', async () => {
    const styles = `${services}/Streets/VectorTileServer/resources/styles`
    const vectorLayer = (name: string) => ({
      id: name,
      type: 'VectorTileLayer',
      styleUrl: `${styles}/${name}.json`,
    })
    const light = await loadPixels(await print({ layers: [vectorLayer('ground'), vectorLayer('names')] }))
    const dark = await loadPixels(await print({ layers: [vectorLayer('ground-dark')] }))
    expect(light.at(...france)).toEqual([0xf7, 0xf4, 0xec, 255])
    expect(dark.at(...france)).toEqual([0x26, 0x2d, 0x36, 255])
    const response = await print({ layers: [vectorLayer('nothing'), vectorLayer('ground')] })
    expect(JSON.stringify(response.messages)).toContain('\\"nothing\\" is missing')
  })

  test('a secured layer is drawn with a token, and reported as missing without one', async () => {
    const url = `${services}/Utilities/WaterNetwork/MapServer`
    const { token } = await post(`${root}/portal/sharing/rest/generateToken`, {
      ...inject('accounts').viewer,
    })
    const network = { id: 'water', title: 'Water <b>', url }
    const others = [countries(solidFill(red))]
    const withToken = await print({ layers: [...others, { ...network, token }] })
    expect(withToken.messages).not.toContainEqual(
      expect.objectContaining({ type: 'corvaneJobMessageTypeWarning' }),
    )
    const withoutToken = await print({ layers: [...others, network] })
    expect(withoutToken.results).toHaveLength(1)
    expect(withoutToken.messages).toContainEqual({
      type: 'corvaneJobMessageTypeWarning',
      description: 'The layer "Water <b>" is missing from the map. Token Required',
    })
  })
})

test("a layer that can't be drawn is reported, and the rest is printed", async () => {
  const invalid = drawing([{ geometry: { x: 1e6, y: 6e6 }, symbol: { ...dot(red), color: 5 } }])
  const response = await print({
    layers: [invalid, countries(solidFill(blue))],
    map: { layoutOptions: null },
  })
  expect(response.messages.at(-1).description).toContain('"drawing" is missing')
  expect((await loadPixels(response)).at(150, 245)).toEqual(blue)
  // The map has a note about it, too, unless it's printed without text.
  const layers = [invalid, countries(solidFill(blue))]
  const map = { exportOptions: { outputSize: [400, 400], dpi: 300 } }
  for (const showAttribution of [true, false]) {
    const { centerOf } = await loadPixels(await print({ layers, map, options: { showAttribution } }))
    expect(centerOf([160, 28, 28, 255])[1] > 350).toBe(showAttribution)
  }
})

test.each([
  'file:///etc/passwd',
  'http://localhost:1/MapServer',
  'http://127.1:1/MapServer',
  'http://[::1]:1/MapServer',
  'http://[::ffff:10.0.0.1]/MapServer',
  'http://169.254.169.254/MapServer',
  `${tools}/Export%20Web%20Map%20Task/MapServer`,
])('nothing is read from %s', async (url) => {
  const { error } = await print({ layers: [{ id: 'inner', url }] })
  expect(error).toMatchObject({ code: 400, message: 'None of the layers on the map could be read.' })
  expect(error.details[0]).toMatch(/private network|isn’t a web URL|nothing here/)
})

test('a PDF has the size of its paper, vectors instead of pixels, and searchable text', async () => {
  const map = { layoutOptions: { titleText: 'Ärger & <Fjord>', legendOptions: { operationalLayers: [] } } }
  const layers = [{ id: 'light', url: `${services}/Light/MapServer` }, countries(solidFill(blue))]
  const pdf = (await fileOf(await print({ format: 'PDF', layout: 'A3 Landscape', layers, map }))).toString(
    'latin1',
  )
  expect(pdf).toMatch(/^%PDF/)
  const [width, height] = /\/MediaBox \[0 0 ([\d.]+) ([\d.]+)\]/.exec(pdf)!.slice(1).map(Number)
  expect([width / 72, height / 72].map((inches) => Math.round(inches * 25.4))).toEqual([420, 297])
  expect(pdf).toContain('SourceSans3')
  expect(pdf).toContain('/ToUnicode')
  expect(pdf).not.toContain('/Subtype /Image')
})

test.each([
  ['PNG32', '89504e47', 'image/png'],
  ['PNG8', '89504e47', 'image/png'],
  ['JPG', 'ffd8', 'image/jpeg'],
  ['GIF', '47494638', 'image/gif'],
  ['SVG', Buffer.from('<?xml').toString('hex'), 'image/svg+xml'],
])('%s shows the same map in the requested size', async (format, beginning, type) => {
  const response = await print({ format, layers: [countries(solidFill(red))] })
  expect((await fetch(response.results[0].value.url)).headers.get('content-type')).toBe(type)
  expect((await fileOf(response)).toString('hex').startsWith(beginning)).toBe(true)
  const { width, height, at } = await loadPixels(response)
  expect([width, height]).toEqual([400, 400])
  const [r, g, b] = at(150, 245)
  expect([r > 245, g < 12, b < 12]).toEqual([true, true, true])
})

test('the legend shows transparent layers in the same colors as the map', async () => {
  const sea = { xmin: -16e6, ymin: 1e6, xmax: -15.9e6, ymax: 1.1e6 }
  const layers = [countries(solidFill(red), { opacity: 0.4 })]
  const { centerOf } = await loadPixels(await print({ layout: 'A4 Landscape', extent: sea, layers }))
  expect(centerOf([255, 153, 153, 255])[0]).toBeGreaterThan(800)
  const renderer = { type: 'dotDensity', dotSize: 8, fields: [{ name: 'TOWN_POPULATION', color: red }] }
  const dots = [countries({ drawingInfo: { renderer } })]
  const sheet = await loadPixels(await print({ layout: 'A4 Landscape', extent: sea, layers: dots }))
  expect(sheet.centerOf(red)[0]).toBeGreaterThan(800)
})

test('the legend explains classes and colors, as on the screen', async () => {
  const sea = { xmin: -16e6, ymin: 1e6, xmax: -15.9e6, ymax: 1.1e6 }
  const cities = { id: 'cities', title: 'Cities', url: `${services}/World/FeatureServer/0` }
  const borders = { id: 'world', title: 'World', url: `${services}/World/MapServer`, visibleLayers: [1] }
  const heat = { ...cities, layerDefinition: { drawingInfo: { renderer: { type: 'heatmap' } } } }
  /** Counts the lines of the legend: between two lines, no pixel is dark. */
  const countLines = async (layer: object) => {
    const { at } = await loadPixels(await print({ layout: 'A4 Landscape', extent: sea, layers: [layer] }))
    const rows = Array.from({ length: 300 }, (_, row) => row + 85)
    const isDark = (y: number) =>
      Array.from({ length: 200 }, (_, x) => at(x + 850, y)[1]).some((g) => g < 190)
    return rows.filter((y) => isDark(y) && !isDark(y - 1) && !isDark(y - 2)).length
  }
  const baseCount = await countLines(cities)
  expect(await countLines({ ...cities, subject: 'Population' })).toBe(baseCount + 1)
  expect([await countLines(borders), await countLines({ ...borders, title: 'Borders' })]).toEqual([2, 1])
  expect(await countLines(heat)).toBe(3)
})

test("a legend that doesn't fit beside the map continues below it and is complete", async () => {
  const classes = (count: number) => ({
    type: 'uniqueValue',
    field1: 'NAME',
    uniqueValueInfos: Array.from({ length: count }, (_, value) => ({
      value,
      label: `Class ${value}`,
      symbol: area(value === count - 1 ? red : [200, 200, 200, 255]),
    })),
  })
  const sheet = async (count: number) => {
    const layers = [countries({ drawingInfo: { renderer: classes(count) } })]
    return loadPixels(await print({ layout: 'A4 Portrait', layers }))
  }
  const [short, long] = [await sheet(5), await sheet(200)]
  expect([short.width, short.height]).toEqual([794, 1123])
  expect(long.width).toBe(794)
  expect(long.centerOf(red)[1]).toBeGreaterThan(1123)
})

test.each([
  ['invalid JSON', { Web_Map_as_JSON: '{"mapOptions": ' }],
  ['a map without an extent', { Web_Map_as_JSON: '{"mapOptions": {}}' }],
  ['an unknown layout', { Web_Map_as_JSON: '{}', Layout_Template: '../A4' }],
  ['an unknown format', { Web_Map_as_JSON: '{}', Format: 'EXE' }],
])('%s: the request is refused', async (_, parameters) => {
  const { error } = await post(`${tools}/Export%20Web%20Map%20Task/execute`, parameters as never)
  expect(error).toMatchObject({ code: 400, message: expect.any(String) })
})

test('a very large sheet can be printed, with a lower resolution for its images', async () => {
  const map = { exportOptions: { outputSize: [4494, 3179], dpi: 96 } }
  expect((await fileOf(await print({ format: 'PDF', map }))).toString('latin1')).toMatch(/^%PDF/)
})

test('all features of other servers are printed, no matter how few each response contains', async () => {
  const extent = { xmin: -10_769_000, ymin: 4_982_000, xmax: -10_761_000, ymax: 4_988_000 }
  const others = `${root}/switch/late:1/server/rest/services`
  const printLayer = async (layer: string) => {
    const url = `${others}/${layer}`
    return (await fileOf(await print({ extent, layers: [{ id: 'heritage', url }] }))).toString('base64')
  }
  const layerPaths = [
    ...[0, 1, 3, 4].map((id) => `Heritage/FeatureServer/${id}`),
    ...[0, 1, 2, 3, 4].map((id) => `Registers/FeatureServer/${id}`),
  ]
  expect(new Set(await Promise.all(layerPaths.map(printLayer))).size).toBe(1)
})

test('the sheet reports a layer as incomplete if its server limits the number of features', async () => {
  const url = `${root}/switch/late:1/server/rest/services/Registers/FeatureServer/5`
  const extent = { xmin: -10_769_000, ymin: 4_982_000, xmax: -10_761_000, ymax: 4_988_000 }
  const map = { exportOptions: { outputSize: [400, 400], dpi: 300 } }
  const layers = [{ id: 'trees', title: 'Trees', url }]
  const response = await print({ extent, layers, map, options: { showAttribution: true } })
  expect((await loadPixels(response)).centerOf([160, 28, 28, 255])[1]).toBeGreaterThan(350)
  expect(JSON.stringify(response)).toContain('Only 250 features of the layer')
})

describe('a layer that the page has only partly loaded', () => {
  const corner = { xmin: -1e6, ymin: 4e6, xmax: 0, ymax: 5e6 }
  const sent = drawing([{ geometry: { x: -9e5, y: 4.1e6 }, symbol: dot(red) }], { covered: corner })
  const options = { showAttribution: true }
  const noteColor = [160, 28, 28, 255]

  test('is read completely from its service', async () => {
    const service = { url: `${services}/World/FeatureServer/2`, layerDefinition: solidFill(blue) }
    const { at, centerOf } = await loadPixels(await print({ layers: [{ ...sent, service }], options }))
    expect(at(150, 245)).toEqual(blue)
    expect(centerOf(noteColor)).toEqual([Number.NaN, Number.NaN])
  })

  test('is marked as incomplete if it has no service or the service fails', async () => {
    for (const service of [undefined, { url: `${services}/Nothing/FeatureServer/2` }]) {
      const layers = [{ ...sent, service }]
      const map = { exportOptions: { outputSize: [400, 400], dpi: 300 } }
      const { centerOf } = await loadPixels(await print({ layers, options, map }))
      expect(centerOf(noteColor)[1]).toBeGreaterThan(350)
      const extent = { ...corner }
      const complete = await loadPixels(await print({ layers, options, extent, map }))
      expect(complete.centerOf(noteColor)).toEqual([Number.NaN, Number.NaN])
      const incomplete = [{ ...sent, service, isIncomplete: true }]
      const partial = await loadPixels(await print({ layers: incomplete, options, extent, map }))
      expect(partial.centerOf(noteColor)[1]).toBeGreaterThan(350)
    }
  })

  test('can be a heat map or a dot density map of all its features', async () => {
    const colors = [
      [0, 0, 255, 255],
      [255, 0, 0, 255],
    ]
    const towns = {
      url: `${services}/World/FeatureServer/0`,
      layerDefinition: {
        definitionExpression: "COUNTRY = 'FR' AND POPULATION > 100000",
        drawingInfo: { renderer: { type: 'heatmap', blurRadius: 10, colors }, showLabels: false },
      },
    }
    const heat = await loadPixels(await print({ layers: [{ ...sent, service: towns }] }))
    const [paris, brest] = [heat.at(124, 174), heat.at(55, 180)]
    expect([paris[0] > 200, brest[0] < 100, heat.at(350, 50)[1]]).toEqual([true, true, 255])
    // The screen may show a much denser location.
    Object.assign(towns.layerDefinition.drawingInfo.renderer, { peak: 1000 })
    const pale = await loadPixels(await print({ layers: [{ ...sent, service: towns }] }))
    expect(pale.at(124, 174)[0]).toBeLessThan(20)
    const renderer = {
      type: 'dotDensity',
      dotValue: 100_000,
      dotSize: 3,
      fields: [{ name: 'TOWN_POPULATION', color: red }],
    }
    const people = {
      url: `${services}/World/FeatureServer/2`,
      layerDefinition: {
        definitionExpression: "NAME = 'Spain'",
        drawingInfo: { renderer, showLabels: false },
      },
    }
    const dots = await loadPixels(await print({ layers: [{ ...sent, service: people }] }))
    expect(dots.at(20, 200)).toEqual([255, 255, 255, 255])
    expect(Math.hypot(dots.centerOf(red)[0] - 65, dots.centerOf(red)[1] - 325)).toBeLessThan(40)
  })
})

test("a WMS that doesn't support the map's coordinate system is reprojected, and has a legend", async () => {
  const extent = { xmin: 3e6, ymin: 1.5e6, xmax: 5e6, ymax: 3.5e6, spatialReference: { wkid: 3035 } }
  const view = { extent, options: { spatialReference: { wkid: 3035 } } }
  const wms = `${root}/server/services/World/MapServer/WMSServer`
  const legend = `${wms}?REQUEST=GetLegendGraphic&LAYER=2&FORMAT=image/png&VERSION=1.3.0`
  const layer = {
    id: 'wms',
    title: 'Countries',
    type: 'WMS',
    url: wms,
    version: '1.3.0',
    visibleLayers: ['2'],
    reference: { wkid: 4326, isNorthFirst: true },
    legends: [{ name: '2', url: legend }],
  }
  const service = { id: 'world', url: `${services}/World/MapServer`, visibleLayers: [2] }
  const [reprojected, direct] = [
    await loadPixels(await print({ ...view, layers: [layer] })),
    await loadPixels(await print({ ...view, layers: [service] })),
  ]
  // Except for labels, which each service places where it has room.
  let different = 0
  for (let x = 0; x < 400; x += 4)
    for (let y = 0; y < 400; y += 4)
      if (reprojected.at(x, y).some((value, channel) => Math.abs(value - direct.at(x, y)[channel]) > 60))
        different++
  expect(different).toBeLessThan(600)
  const sheet = { ...view, layout: 'A4 Landscape' }
  const legendless = await loadPixels(await print({ ...sheet, layers: [{ ...layer, legends: [] }] }))
  const complete = await loadPixels(await print({ ...sheet, layers: [layer] }))
  const countDark = ({ at }: typeof complete) =>
    Array.from({ length: 200 * 100 }, (_, i) => at(850 + (i % 200), 88 + Math.floor(i / 200))).filter(
      ([value]) => value < 200,
    ).length
  expect(countDark(complete)).toBeGreaterThan(countDark(legendless) + 20)
})

test('the text and symbols of a WMS have the same size at a higher resolution', async () => {
  const url = `${root}/server/services/World/MapServer/WMSServer`
  const layers = [{ id: 'wms', type: 'WMS', url, version: '1.3.0', visibleLayers: ['0'] }]
  const countDarkAt = async (resolution: number) => {
    const map = { exportOptions: { outputSize: [400 * resolution, 400 * resolution], dpi: 96 * resolution } }
    const { at } = await loadPixels(await print({ layers, map }))
    const positions = Array.from({ length: 200 * 200 }, (_, i) => [2 * (i % 200), 2 * Math.floor(i / 200)])
    return positions.filter(([x, y]) => at(x * resolution, y * resolution)[1] < 200).length
  }
  const [screen, paper] = [await countDarkAt(1), await countDarkAt(3)]
  expect(Math.abs(paper / screen - 1)).toBeLessThan(0.2)
})

test("the portal's own print tool works, too", async () => {
  const definition = {
    mapOptions: { extent: square(0, 5e6, 1e6) },
    operationalLayers: [countries(solidFill(red))],
  }
  const response = await post(`${root}/portal/sharing/tools/newPrint/execute`, {
    Format: 'PNG32',
    Layout_Template: 'MAP_ONLY',
    Web_Map_as_JSON: JSON.stringify(definition),
  })
  expect((await fileOf(response)).subarray(1, 4).toString()).toBe('PNG')
})

test('a transparent layer is just as transparent in an SVG file', async () => {
  const layers = [drawing([{ geometry: square(-1e6, 4e6, 4e6), symbol: area(red) }], { opacity: 0.5 })]
  const [, green] = (await loadPixels(await print({ format: 'SVG', layers }))).at(200, 200)
  expect(Math.abs(green - 128)).toBeLessThan(3)
})

test('the first letter determines the direction of text, unless the symbol specifies it', async () => {
  const centerOfText = async (text: string, rightToLeft = false) => {
    const symbol = { type: 'corvaneTS', text, color: red, font: { size: 40 }, rightToLeft }
    const layers = [drawing([{ geometry: { x: 1e6, y: 6e6 }, symbol }])]
    return (await loadPixels(await print({ layers }))).centerOf(red)[0]
  }
  const atRight = await centerOfText('WWWW ا', true)
  expect(await centerOfText('WWWW ا')).toBeLessThan(atRight - 5)
  expect(await centerOfText('ا WWWW')).toBeLessThan(atRight - 5)
})

test('sheets for right-to-left languages are mirrored', async () => {
  const singleFeature = (title: string, color: number[], geometry: object) => ({
    id: title,
    title,
    featureCollection: {
      layers: [
        {
          layerDefinition: {
            geometryType: 'corvaneGeometryPolygon',
            drawingInfo: { renderer: { type: 'simple', symbol: area(color) } },
          },
          featureSet: { features: [{ geometry, attributes: {} }] },
        },
      ],
    },
  })
  // The first layer fills the map. The second one only appears in the legend.
  const layers = [
    singleFeature('Here', red, square(-1e7, -1e7, 3e7)),
    singleFeature('Elsewhere', blue, square(-1.9e7, 0, 10)),
  ]
  const centers = async (language: string) => {
    const options = { reader: { language } }
    const sheet = await loadPixels(await print({ layout: 'A4 Landscape', layers, options }))
    return [red, blue].map((color) => sheet.centerOf(color)[0] / sheet.width)
  }
  const [[map, symbol], [mirroredMap, mirroredSymbol]] = await Promise.all([centers('en'), centers('ar')])
  expect(map).toBeLessThan(0.45)
  expect(symbol).toBeGreaterThan(0.7)
  expect(mirroredMap).toBeCloseTo(1 - map, 1)
  expect(mirroredSymbol).toBeCloseTo(1 - symbol, 1)
})

test('a sheet that is too large is refused', async () => {
  const { error } = await print({ map: { exportOptions: { outputSize: [1e5, 1e5], dpi: 96 } } })
  expect(error.message).toContain('too large to print')
})

test('the portal lists the print service, and the service lists its layouts and their options', async () => {
  const { helperServices } = await post(`${root}/portal/sharing/rest/portals/self`, {})
  const { executionType, parameters } = await post(helperServices.printTask.url, {})
  expect(executionType).toBe('corvaneExecutionTypeSynchronous')
  const { choiceList } = parameters.find(({ name }: Json) => name === 'Layout_Template')
  expect(choiceList).toEqual(expect.arrayContaining(['A4 Portrait', 'A3 Landscape', 'MAP_ONLY']))
  for (const name of ['Get Layout Templates Info Task', 'Get Layout Templates Info']) {
    const { results } = await post(`${tools}/${encodeURIComponent(name)}/execute`, {})
    expect(results[0].paramName).toBe('Output_JSON')
    const names = results[0].value.map(({ layoutTemplate }: Json) => layoutTemplate)
    expect([...names, 'MAP_ONLY']).toEqual(choiceList)
    expect(results[0].value[0].layoutOptions).toMatchObject({ hasTitleText: true, hasLegend: true })
  }
})

test("administrators can add layouts as files, and an invalid file doesn't affect the others", () => {
  const folder = mkdtempSync(join(tmpdir(), 'layouts-'))
  mkdirSync(join(folder, 'layouts'))
  const layout = { name: 'Postcard', page: [148, 105], map: [5, 5, 138, 95] }
  writeFileSync(join(folder, 'layouts', 'postcard.json'), JSON.stringify(layout))
  writeFileSync(join(folder, 'layouts', 'broken.json'), '{"name": "Broken", "page": [0, 5], "map": 7}')
  const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
  const names = readLayouts(folder).map(({ name }) => name)
  expect(names).toEqual([...readLayouts('nowhere').map(({ name }) => name), 'Postcard'])
  expect(consoleError.mock.lastCall![0]).toContain('broken.json')
  consoleError.mockRestore()
  rmSync(folder, { recursive: true })
})
