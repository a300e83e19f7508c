import { createCanvas, loadImage } from '@napi-rs/canvas'
import { describe, expect, inject, test } from 'vitest'

const root = inject('services')
const world = `${root}/server/rest/services/World/MapServer`
const unitedStates = `${root}/server/rest/services/UnitedStates/MapServer`
const mercator = 20037508.342787

type Parameters = Record<string, string | number | boolean | object>

function formOf(parameters: Parameters): URLSearchParams {
  const texts = Object.entries(parameters).map(([name, value]): [string, string] => [
    name,
    typeof value === 'object' ? JSON.stringify(value) : String(value),
  ])
  return new URLSearchParams(texts)
}

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
async function ask(address: string, parameters: Parameters = {}): Promise<any> {
  return (await fetch(address, { method: 'POST', body: formOf({ f: 'json', ...parameters }) })).json()
}

/** Loads an image, and reads single pixels from it. */
async function picture(address: string) {
  const answer = await fetch(address)
  expect(answer.headers.get('content-type')).toMatch(/^image\//)
  const image = await loadImage(Buffer.from(await answer.arrayBuffer()))
  const canvas = createCanvas(image.width, image.height)
  const context = canvas.getContext('2d')
  context.drawImage(image, 0, 0)
  const at = (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data]
  return { width: image.width, height: image.height, at }
}

function exported(service: string, parameters: Parameters) {
  return picture(`${service}/export?${formOf({ f: 'image', transparent: 'true', ...parameters })}`)
}

const fill = (color: number[]) => ({
  renderer: { type: 'simple', symbol: { type: 'corvaneSFS', style: 'corvaneSFSSolid', color } },
  showLabels: false,
})
/** The countries are drawn without anything else, in this color. */
const red = [255, 0, 0, 255]
async function countriesId() {
  const { layers } = await ask(world)
  return layers.find(({ name }: { name: string }) => name === 'Countries').id as number
}

describe('export', () => {
  test('draws filtered layers in the right place, on both sides of the date line', async () => {
    const id = await countriesId()
    const layer = { id, source: { type: 'mapLayer', mapLayerId: id }, drawingInfo: fill(red) }
    const whole = {
      bbox: `0,${-mercator / 2},${2 * mercator},${mercator / 2}`,
      bboxSR: 102100,
      size: '800,400',
    }
    const map = await exported(world, { ...whole, dynamicLayers: [layer] })
    expect(map.at(400, 200)).toEqual([0, 0, 0, 0])
    const australia = [300, 253] as const
    const brazil = [690, 220] as const
    expect([map.at(...australia), map.at(...brazil)]).toEqual([red, red])
    const south = { ...layer, definitionExpression: "NAME = 'Brazil'" }
    const one = await exported(world, { ...whole, dynamicLayers: [south] })
    expect([one.at(...australia), one.at(...brazil)]).toEqual([[0, 0, 0, 0], red])
    const defined = await exported(world, {
      ...whole,
      layers: `show:${id}`,
      layerDefs: { [id]: "NAME = 'Brazil'" },
    })
    expect(defined.at(...australia)).toEqual([0, 0, 0, 0])
    expect(defined.at(...brazil)[3]).toBe(255)
    expect((await exported(world, { ...whole, dynamicLayers: [{}] })).at(...brazil)).toEqual([0, 0, 0, 0])
    expect((await exported(world, { ...whole, layers: 'show:-1' })).at(...brazil)).toEqual([0, 0, 0, 0])
  })

  test('returns the URL of an image, and the extent that it shows', async () => {
    const answer = await ask(`${unitedStates}/export`, {
      bbox: '-110,35,-100,40',
      bboxSR: 4326,
      imageSR: 102100,
      size: '300,300',
      format: 'jpg',
    })
    const { xmin, ymin, xmax, ymax } = answer.extent
    expect((xmax - xmin) / (ymax - ymin)).toBeCloseTo(1, 6)
    expect((xmin + xmax) / 2).toBeCloseTo(-11688546.5, 0)
    expect(await picture(answer.href)).toMatchObject({ width: 300, height: 300 })
  })

  test('shows only records at the requested time, unless this is turned off for a layer', async () => {
    const traffic = `${root}/server/rest/services/Transportation/Traffic/MapServer`
    const { fullExtent } = await ask(traffic)
    const { timeInfo } = await ask(`${traffic}/0`)
    const { xmin, ymin, xmax, ymax } = fullExtent
    const map = {
      bbox: [xmin, ymin, xmax, ymax].join(),
      size: '200,200',
      layers: 'show:0',
      transparent: true,
      f: 'image',
    }
    const drawn = async (parameters: Parameters) => {
      const answer = await fetch(`${traffic}/export?${formOf({ ...map, ...parameters })}`)
      return (await answer.arrayBuffer()).byteLength
    }
    const never = timeInfo.timeExtent[0] - 1e10
    const [always, before, untimed] = await Promise.all([
      drawn({}),
      drawn({ time: `null,${never}` }),
      drawn({ time: never, layerTimeOptions: { 0: { useTime: false } } }),
    ])
    expect(before).toBeLessThan(always / 2)
    expect(untimed).toBe(always)
  })

  test('labels only the features that match the condition of a label class', async () => {
    const id = await countriesId()
    const drawn = async (where: string) => {
      const labelingInfo = [{ labelExpression: '[NAME] CONCAT NEWLINE CONCAT [NAME]', where }]
      const layer = { id, source: { type: 'mapLayer', mapLayerId: id }, drawingInfo: { labelingInfo } }
      const map = { bbox: '-80,-40,-30,10', bboxSR: 4326, size: '300,300', dynamicLayers: [layer] }
      const answer = await fetch(`${world}/export?${formOf({ ...map, f: 'image' })}`)
      return Buffer.from(await answer.arrayBuffer()).toString('base64')
    }
    const [all, one, none, unreadable] = await Promise.all(
      ["NAME <> ''", "NAME = 'Brazil'", "NAME = 'Atlantis'", 'NAME = = 1'].map(drawn),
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
    const show = async () => (await exported(`${projects}/MapServer`, map)).at(9, 9)
    const empty = await show()
    const edits = `${projects}/FeatureServer/1/applyEdits`
    const project = { attributes: { NAME: 'Square' }, geometry: { rings: [corners] } }
    const { addResults } = await ask(edits, { adds: [project] })
    const full = await show()
    await ask(edits, { deletes: String(addResults[0].objectId) })
    expect([empty[3], full[3] > 0, await show()]).toEqual([0, true, empty])
  })

  test('returns an error for invalid parameters', async () => {
    const good = { bbox: '0,0,1,1', size: '10,10' }
    const id = await countriesId()
    const answers = await Promise.all([
      ask(`${world}/export`, { ...good, bbox: '1,2,x,4' }),
      ask(`${world}/export`, { ...good, size: '99999,1' }),
      ask(`${world}/export`, { ...good, format: 'bmp' }),
      ask(`${world}/export`, { ...good, layers: 'only:1' }),
      ask(`${world}/export`, { ...good, layers: `show:${id}`, layerDefs: { [id]: 'NAME = ; DROP TABLE' } }),
    ])
    expect(answers.map(({ error }) => error?.code)).toEqual([400, 400, 400, 400, 400])
  })
})

test('tiles show land and water, and exist only within the tiling scheme', async () => {
  const light = `${root}/server/rest/services/Light/MapServer`
  const { tileInfo, singleFusedMapCache } = await ask(light)
  expect(singleFusedMapCache).toBe(true)
  expect(tileInfo.lods[3].resolution).toBeCloseTo(156543.033928 / 8, 4)
  const africa = await picture(`${light}/tile/2/1/2`)
  expect(africa.width).toBe(256)
  const [land, water] = [africa.at(128, 24), africa.at(250, 250)]
  expect(land.slice(0, 3).every((channel) => channel > 225)).toBe(true)
  expect(water[2] - water[0]).toBeGreaterThan(15)
  expect((await fetch(`${light}/tile/2/4/0`)).status).toBe(404)
  expect((await ask(`${world}/tile/2/1/1`)).error.code).toBe(400)
})

test("browsers get smaller tiles, and other clients get the format in the service's description", async () => {
  const url = `${root}/server/rest/services/Light/MapServer/tile/4/6/4`
  const read = async (headers: Record<string, string>) => {
    const answer = await fetch(url, { headers })
    expect(answer.headers.get('vary')).toContain('Accept,')
    return { type: answer.headers.get('content-type'), size: (await answer.arrayBuffer()).byteLength }
  }
  const [browser, other] = [await read({ accept: 'image/avif,image/webp,*/*;q=0.8' }), await read({})]
  expect([browser.type, other.type]).toEqual(['image/webp', 'image/png'])
  expect(browser.size).toBeLessThan(other.size / 2)
})

test('basemaps distinguish countries by color, and show lights where people live', async () => {
  const tile = (name: string) => picture(`${root}/server/rest/services/${name}/MapServer/tile/3/2/4`)
  const [countries, night] = await Promise.all([tile('Countries'), tile('Night')])
  // Germany, Poland, Belarus, and Ukraine are neighbors.
  const colours = [
    [52, 172],
    [112, 145],
    [155, 142],
    [200, 175],
  ].map(([x, y]) => countries.at(x, y).join())
  expect(new Set(colours).size).toBe(4)
  const brightness = (x: number, y: number) => night.at(x, y)[0]
  expect(brightness(144, 202)).toBeGreaterThan(brightness(14, 30) + 60)
})

test('basemaps show the streets of the sample town', async () => {
  const tile = await picture(`${root}/server/rest/services/Dark/MapServer/tile/15/12308/7581`)
  const colours = new Set<string>()
  for (let x = 0; x < 256; x++) colours.add(tile.at(x, 100).join())
  expect(colours.size).toBeGreaterThan(4)
})

test('the legend shows each class of a renderer', async () => {
  const { layers } = await ask(`${unitedStates}/legend`)
  const counties = layers.find(({ layerName }: { layerName: string }) => layerName === 'Counties')
  expect(counties.legend.length).toBeGreaterThan(3)
  const colors = await Promise.all(
    counties.legend.map(async ({ imageData, values }: { imageData: string; values: number[] }) => {
      expect(values).toHaveLength(1)
      return (await picture(`data:image/png;base64,${imageData}`)).at(10, 10).join()
    }),
  )
  expect(new Set(colors).size).toBe(colors.length)
})

describe('identify and find', () => {
  const map = { mapExtent: '-130,20,-60,50', imageDisplay: '700,300,96', sr: 4326, tolerance: 3 }

  test('finds what is at a location, topmost first', async () => {
    const denver = { geometry: { x: -104.99, y: 39.74 }, geometryType: 'corvaneGeometryPoint' }
    const all = await ask(`${unitedStates}/identify`, {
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
    const top = await ask(`${unitedStates}/identify`, {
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
    expect((await ask(`${unitedStates}/identify`, { ...map, ...sea, layers: 'all' })).results).toEqual([])
  })

  test('finds a text, and accepts special characters', async () => {
    const search = { layers: '0', searchFields: 'NAME', sr: 4326, returnGeometry: false }
    const part = await ask(`${unitedStates}/find`, { ...search, searchText: 'carolina' })
    expect(part.results.map(({ value }: { value: string }) => value).sort()).toEqual([
      'North Carolina',
      'South Carolina',
    ])
    expect(part.results[0].foundFieldName).toBe('NAME')
    expect((await ask(`${unitedStates}/find`, { ...search, searchText: "'; %" })).results).toEqual([])
  })
})
