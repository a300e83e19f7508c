import { createCanvas, loadImage } from '@napi-rs/canvas'
import { describe, expect, inject, test } from 'vitest'

const root = inject('services')
const world = `${root}/server/rest/services/World/MapServer`
const unitedStates = `${root}/server/rest/services/UnitedStates/MapServer`
const halfWorldWidth = 20037508.342787

type Parameters = Record<string, string | number | boolean | object>

function formOf(parameters: Parameters): URLSearchParams {
  const texts = Object.entries(parameters).map(([name, value]): [string, string] => [
    name,
    typeof value === 'object' ? JSON.stringify(value) : String(value),
  ])
  return new URLSearchParams(texts)
}

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
async function postForm(url: string, parameters: Parameters = {}): Promise<any> {
  return (await fetch(url, { method: 'POST', body: formOf({ f: 'json', ...parameters }) })).json()
}

/** Loads an image, and reads single pixels from it. */
async function loadPixels(url: string) {
  const response = await fetch(url)
  expect(response.headers.get('content-type')).toMatch(/^image\//)
  const image = await loadImage(Buffer.from(await response.arrayBuffer()))
  const canvas = createCanvas(image.width, image.height)
  const context = canvas.getContext('2d')
  context.drawImage(image, 0, 0)
  const at = (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data]
  return { width: image.width, height: image.height, at }
}

function exportImage(service: string, parameters: Parameters) {
  return loadPixels(`${service}/export?${formOf({ f: 'image', transparent: 'true', ...parameters })}`)
}

const fill = (color: number[]) => ({
  renderer: { type: 'simple', symbol: { type: 'corvaneSFS', style: 'corvaneSFSSolid', color } },
  showLabels: false,
})
/** Tests fill the countries with this color, and hide their labels. */
const red = [255, 0, 0, 255]
async function countriesId() {
  const { layers } = await postForm(world)
  return layers.find(({ name }: { name: string }) => name === 'Countries').id as number
}

describe('export', () => {
  test('draws filtered layers in the right place, on both sides of the date line', async () => {
    const id = await countriesId()
    const layer = { id, source: { type: 'mapLayer', mapLayerId: id }, drawingInfo: fill(red) }
    const view = {
      bbox: `0,${-halfWorldWidth / 2},${2 * halfWorldWidth},${halfWorldWidth / 2}`,
      bboxSR: 102100,
      size: '800,400',
    }
    const map = await exportImage(world, { ...view, dynamicLayers: [layer] })
    expect(map.at(400, 200)).toEqual([0, 0, 0, 0])
    const australia = [300, 253] as const
    const brazil = [690, 220] as const
    expect([map.at(...australia), map.at(...brazil)]).toEqual([red, red])
    const brazilOnly = { ...layer, definitionExpression: "NAME = 'Brazil'" }
    const filtered = await exportImage(world, { ...view, dynamicLayers: [brazilOnly] })
    expect([filtered.at(...australia), filtered.at(...brazil)]).toEqual([[0, 0, 0, 0], red])
    const withLayerDefs = await exportImage(world, {
      ...view,
      layers: `show:${id}`,
      layerDefs: { [id]: "NAME = 'Brazil'" },
    })
    expect(withLayerDefs.at(...australia)).toEqual([0, 0, 0, 0])
    expect(withLayerDefs.at(...brazil)[3]).toBe(255)
    expect((await exportImage(world, { ...view, dynamicLayers: [{}] })).at(...brazil)).toEqual([0, 0, 0, 0])
    expect((await exportImage(world, { ...view, layers: 'show:-1' })).at(...brazil)).toEqual([0, 0, 0, 0])
  })

  test('returns the URL of an image, and the extent that it shows', async () => {
    const response = await postForm(`${unitedStates}/export`, {
      bbox: '-110,35,-100,40',
      bboxSR: 4326,
      imageSR: 102100,
      size: '300,300',
      format: 'jpg',
    })
    const { xmin, ymin, xmax, ymax } = response.extent
    expect((xmax - xmin) / (ymax - ymin)).toBeCloseTo(1, 6)
    expect((xmin + xmax) / 2).toBeCloseTo(-11688546.5, 0)
    expect(await loadPixels(response.href)).toMatchObject({ width: 300, height: 300 })
  })

  test('shows only records at the requested time, unless this is turned off for a layer', async () => {
    const traffic = `${root}/server/rest/services/Transportation/Traffic/MapServer`
    const { fullExtent } = await postForm(traffic)
    const { timeInfo } = await postForm(`${traffic}/0`)
    const { xmin, ymin, xmax, ymax } = fullExtent
    const map = {
      bbox: [xmin, ymin, xmax, ymax].join(),
      size: '200,200',
      layers: 'show:0',
      transparent: true,
      f: 'image',
    }
    const measureExport = async (parameters: Parameters) => {
      const response = await fetch(`${traffic}/export?${formOf({ ...map, ...parameters })}`)
      return (await response.arrayBuffer()).byteLength
    }
    const never = timeInfo.timeExtent[0] - 1e10
    const [always, before, untimed] = await Promise.all([
      measureExport({}),
      measureExport({ time: `null,${never}` }),
      measureExport({ time: never, layerTimeOptions: { 0: { useTime: false } } }),
    ])
    expect(before).toBeLessThan(always / 2)
    expect(untimed).toBe(always)
  })

  test('labels only the features that match the condition of a label class', async () => {
    const id = await countriesId()
    const exportWith = async (where: string) => {
      const labelingInfo = [{ labelExpression: '[NAME] CONCAT NEWLINE CONCAT [NAME]', where }]
      const layer = { id, source: { type: 'mapLayer', mapLayerId: id }, drawingInfo: { labelingInfo } }
      const map = { bbox: '-80,-40,-30,10', bboxSR: 4326, size: '300,300', dynamicLayers: [layer] }
      const response = await fetch(`${world}/export?${formOf({ ...map, f: 'image' })}`)
      return Buffer.from(await response.arrayBuffer()).toString('base64')
    }
    const [all, one, none, unreadable] = await Promise.all(
      ["NAME <> ''", "NAME = 'Brazil'", "NAME = 'Atlantis'", 'NAME = = 1'].map(exportWith),
    )
    expect(new Set([all, one, none]).size).toBe(3)
    expect(unreadable).toBe(none)
  })

  test('shows an edit immediately', async () => {
    const projects = `${root}/server/rest/services/CityProjects`
    // At the edge of the town, where there are no other projects.
    const [x, y] = [-10_760_000, 4_990_000]
    const corners = [0, 1, 1, 0, 0].map((east, index) => [x + 100 * east, y - 100 * Number(index % 4 > 1)])
    const map = { bbox: [x, y - 100, x + 100, y].join(), size: '20,20', layers: 'show:1' }
    const readPixel = async () => (await exportImage(`${projects}/MapServer`, map)).at(9, 9)
    const empty = await readPixel()
    const edits = `${projects}/FeatureServer/1/applyEdits`
    const project = { attributes: { NAME: 'Square' }, geometry: { rings: [corners] } }
    const { addResults } = await postForm(edits, { adds: [project] })
    const full = await readPixel()
    await postForm(edits, { deletes: String(addResults[0].objectId) })
    expect([empty[3], full[3] > 0, await readPixel()]).toEqual([0, true, empty])
  })

  test('returns an error for invalid parameters', async () => {
    const valid = { bbox: '0,0,1,1', size: '10,10' }
    const id = await countriesId()
    const responses = await Promise.all([
      postForm(`${world}/export`, { ...valid, bbox: '1,2,x,4' }),
      postForm(`${world}/export`, { ...valid, size: '99999,1' }),
      postForm(`${world}/export`, { ...valid, format: 'bmp' }),
      postForm(`${world}/export`, { ...valid, layers: 'only:1' }),
      postForm(`${world}/export`, {
        ...valid,
        layers: `show:${id}`,
        layerDefs: { [id]: 'NAME = ; DROP TABLE' },
      }),
    ])
    expect(responses.map(({ error }) => error?.code)).toEqual([400, 400, 400, 400, 400])
  })
})

test('tiles show land and water, and exist only within the tiling scheme', async () => {
  const light = `${root}/server/rest/services/Light/MapServer`
  const { tileInfo, singleFusedMapCache } = await postForm(light)
  expect(singleFusedMapCache).toBe(true)
  expect(tileInfo.lods[3].resolution).toBeCloseTo(156543.033928 / 8, 4)
  const africa = await loadPixels(`${light}/tile/2/1/2`)
  expect(africa.width).toBe(256)
  const [land, water] = [africa.at(128, 24), africa.at(250, 250)]
  expect(land.slice(0, 3).every((channel) => channel > 225)).toBe(true)
  expect(water[2] - water[0]).toBeGreaterThan(15)
  expect((await fetch(`${light}/tile/2/4/0`)).status).toBe(404)
  expect((await postForm(`${world}/tile/2/1/1`)).error.code).toBe(400)
})

test("browsers get smaller tiles, and other clients get the format in the service's description", async () => {
  const url = `${root}/server/rest/services/Light/MapServer/tile/4/6/4`
  const read = async (headers: Record<string, string>) => {
    const response = await fetch(url, { headers })
    expect(response.headers.get('vary')).toContain('Accept,')
    return { type: response.headers.get('content-type'), size: (await response.arrayBuffer()).byteLength }
  }
  const [browser, other] = [await read({ accept: 'image/avif,image/webp,*/*;q=0.8' }), await read({})]
  expect([browser.type, other.type]).toEqual(['image/webp', 'image/png'])
  expect(browser.size).toBeLessThan(other.size / 2)
})

test('basemaps distinguish countries by color, and show lights where people live', async () => {
  const tile = (name: string) => loadPixels(`${root}/server/rest/services/${name}/MapServer/tile/3/2/4`)
  const [countries, night] = await Promise.all([tile('Countries'), tile('Night')])
  // Germany, Poland, Belarus, and Ukraine are neighbors.
  const colors = [
    [52, 172],
    [112, 145],
    [155, 142],
    [200, 175],
  ].map(([x, y]) => countries.at(x, y).join())
  expect(new Set(colors).size).toBe(4)
  const brightness = (x: number, y: number) => night.at(x, y)[0]
  expect(brightness(144, 202)).toBeGreaterThan(brightness(14, 30) + 60)
})

test('basemaps show the streets of the sample town', async () => {
  const tile = await loadPixels(`${root}/server/rest/services/Dark/MapServer/tile/15/12308/7581`)
  const colors = new Set<string>()
  for (let x = 0; x < 256; x++) colors.add(tile.at(x, 100).join())
  expect(colors.size).toBeGreaterThan(4)
})

test('the legend shows each class of a renderer', async () => {
  const { layers } = await postForm(`${unitedStates}/legend`)
  const counties = layers.find(({ layerName }: { layerName: string }) => layerName === 'Counties')
  expect(counties.legend.length).toBeGreaterThan(3)
  const colors = await Promise.all(
    counties.legend.map(async ({ imageData, values }: { imageData: string; values: number[] }) => {
      expect(values).toHaveLength(1)
      return (await loadPixels(`data:image/png;base64,${imageData}`)).at(10, 10).join()
    }),
  )
  expect(new Set(colors).size).toBe(colors.length)
})

describe('identify and find', () => {
  const map = { mapExtent: '-130,20,-60,50', imageDisplay: '700,300,96', sr: 4326, tolerance: 3 }

  test('finds what is at a location, topmost first', async () => {
    const denver = { geometry: { x: -104.99, y: 39.74 }, geometryType: 'corvaneGeometryPoint' }
    const all = await postForm(`${unitedStates}/identify`, {
      ...map,
      ...denver,
      layers: 'all',
      returnGeometry: false,
    })
    expect(all.results.map(({ layerName, value }: Record<string, string>) => [layerName, value])).toEqual(
      expect.arrayContaining([
        ['States', 'Colorado'],
        ['Counties', 'Denver'],
      ]),
    )
    expect(all.results[0].geometry).toBeUndefined()
    const top = await postForm(`${unitedStates}/identify`, {
      ...map,
      ...denver,
      layers: 'top',
      returnGeometry: true,
    })
    expect(top.results).toHaveLength(1)
    expect(top.results[0]).toMatchObject({
      attributes: { NAME: 'Colorado' },
      geometryType: 'corvaneGeometryPolygon',
    })
    const sea = { geometry: { x: -70, y: 25 }, geometryType: 'corvaneGeometryPoint' }
    expect((await postForm(`${unitedStates}/identify`, { ...map, ...sea, layers: 'all' })).results).toEqual(
      [],
    )
  })

  test('finds text, and accepts special characters', async () => {
    const search = { layers: '0', searchFields: 'NAME', sr: 4326, returnGeometry: false }
    const part = await postForm(`${unitedStates}/find`, { ...search, searchText: 'carolina' })
    expect(part.results.map(({ value }: { value: string }) => value).sort()).toEqual([
      'North Carolina',
      'South Carolina',
    ])
    expect(part.results[0].foundFieldName).toBe('NAME')
    expect((await postForm(`${unitedStates}/find`, { ...search, searchText: "'; %" })).results).toEqual([])
  })

  test("returns the same dates as a query, whatever the machine's time zone", async () => {
    const traffic = unitedStates.replace('UnitedStates', 'Transportation/Traffic')
    const search = { layers: '0', searchFields: 'OBJECTID', searchText: '1', contains: false, sr: 4326 }
    const [{ attributes }] = (await postForm(`${traffic}/find`, search)).results
    const { features } = await postForm(`${traffic}/0/query`, { objectIds: '1', outFields: 'HAPPENED' })
    expect(attributes.HAPPENED).toBe(features[0].attributes.HAPPENED)
  })
})
