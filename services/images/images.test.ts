import { createCanvas, loadImage } from '@napi-rs/canvas'
import { Geodesic } from 'geographiclib-geodesic'
import { expect, inject, test } from 'vitest'
import { createBuildings, footprintOf } from '../database/tables/buildings'
import { toDegrees } from '../database/town'
import { xOf, yOf } from './Frame'
import { storyHeight } from './rasters/town'

const services = `${inject('services')}/server/rest/services`
const urlOf = (path: string, parameters: Record<string, string>, service = 'Population') =>
  `${services}/${service}/ImageServer${path}?${new URLSearchParams({ f: 'json', ...parameters })}`

// biome-ignore lint/suspicious/noExplicitAny: responses of several kinds
async function getJson(...args: Parameters<typeof urlOf>): Promise<any> {
  return (await fetch(urlOf(...args))).json()
}

async function bytesOf(...args: Parameters<typeof urlOf>): Promise<Buffer> {
  return Buffer.from(await (await fetch(urlOf(...args))).arrayBuffer())
}

/** A location in the sample town, in Web Mercator. */
function pointAt(east: number, north: number) {
  const [longitude, latitude] = toDegrees(east, north)
  return { x: xOf(longitude), y: yOf(latitude), spatialReference: { wkid: 102100 } }
}

async function loadPixels(url: string) {
  const image = await loadImage(Buffer.from(await (await fetch(url)).arrayBuffer()))
  const context = createCanvas(image.width, image.height).getContext('2d')
  context.drawImage(image, 0, 0)
  return (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data]
}

test('the population image agrees with the values at locations, in both reference systems', async () => {
  // Paris is in the center, and at the left is the sea, where nobody lives.
  for (const [bbox, bboxSR] of [
    ['-7.65,43.85,12.35,53.85', '4326'],
    ['-851594,5450000,1374796,7064000', '102100'],
  ]) {
    const size = '400,290'
    const { href } = await getJson('/exportImage', { bbox, bboxSR, size, format: 'jpgpng' })
    const pixelAt = await loadPixels(href)
    expect(pixelAt(200, 145)[3]).toBeGreaterThan(200)
    expect(pixelAt(5, 200)[3]).toBe(0)
  }
  const valueAt = async (geometry: string, sr?: string) =>
    Number(
      (await getJson('/identify', { geometry, geometryType: 'corvaneGeometryPoint', ...(sr && { sr }) }))
        .value,
    )
  const paris = await valueAt('2.35,48.85')
  expect(paris).toBeGreaterThan(1500)
  expect(await valueAt('{"x":261600.8,"y":6249447.6,"spatialReference":{"wkid":102100}}')).toBeCloseTo(
    paris,
    0,
  )
  expect(await valueAt('-30,45')).toBe(0)
})

test('unsupported requests and invalid parameters return an error', async () => {
  const { error } = await getJson('/exportImage', { bbox: '0,0,1,1', bboxSR: '2154' })
  expect(error).toMatchObject({ code: 400 })
  for (const [path, parameters, service] of [
    ['/identify', { geometry: 'there' }],
    ['/measure', { measureOperation: 'corvaneMensurationPoint', fromGeometry: '1,1' }],
    ['/query', { where: '1=1' }],
    ['/legend', { renderingRule: '{"rasterFunction": "Guess"}' }, 'Heights'],
    ...[
      '{"where": "1=1; DROP TABLE x"}',
      '{"fids": "1"}',
      '{"lockRasterIds": ["x"]}',
      '{"viewpoint": {}}',
    ].map((mosaicRule) => ['/identify', { geometry: '1,1', mosaicRule }, 'AerialPictures'] as const),
  ] as const)
    expect(await getJson(path, parameters, service)).toMatchObject({ error: { code: 400 } })
})

test('all formats contain the same values and mark where there are none', async () => {
  const { x, y } = pointAt(0, 0)
  const size = '8,4'
  const box = { bbox: `${x},${y},${x + 800},${y + 400}`, bboxSR: '102100', size, f: 'image' }
  const bsq = await bytesOf('/exportImage', { ...box, format: 'bsq' }, 'AerialPictures')
  const bip = await bytesOf('/exportImage', { ...box, format: 'BIP' }, 'AerialPictures')
  expect(bsq).toHaveLength(8 * 4 * 4)
  const transposed = Array.from(bip, (_, index) => bip[(index % 32) * 4 + Math.floor(index / 32)])
  expect([...bsq]).toEqual(transposed)
  const lerc = await bytesOf('/exportImage', { ...box, format: 'LERC' }, 'AerialPictures')
  expect(lerc.subarray(0, 10).toString()).toBe('CntZImage ')
  expect(lerc.toString('latin1').split('CntZImage ')).toHaveLength(5)
  const heights = await bytesOf('/exportImage', { ...box, format: 'bsq' }, 'Heights')
  const first = JSON.stringify({ x: x + 50, y: y + 350, spatialReference: { wkid: 102100 } })
  const { value } = await getJson('/identify', { geometry: first }, 'Heights')
  expect(heights.readFloatLE(0)).toBeCloseTo(Number(value), 1)
  const integers = await bytesOf('/exportImage', { ...box, format: 'bsq', pixelType: 'S16' }, 'Heights')
  expect(integers.readInt16LE(0)).toBe(Math.round(heights.readFloatLE(0)))

  // There are no values outside the town. A JPEG image lists these gaps after its end.
  const outside = { ...box, bbox: `${x + 3000},${y},${x + 4000},${y + 500}`, size: '80,40' }
  const photograph = await bytesOf('/exportImage', { ...outside, format: 'jpg' }, 'AerialPictures')
  const end = photograph.lastIndexOf(Buffer.from([255, 217]))
  expect(photograph.length - end).toBeGreaterThan(8)
  const gaps = await bytesOf('/exportImage', { ...outside, format: 'bsq' }, 'AerialPictures')
  expect([gaps[0] < 255, gaps[79]]).toEqual([true, 255])
})

test('a mosaic rule selects images, and raster functions select bands', async () => {
  const geometry = JSON.stringify(pointAt(15, 40))
  const identify = (options: Record<string, string>) =>
    getJson('/identify', { geometry, ...options }, 'AerialPictures')
  const names = ({ catalogItems }: { catalogItems: { features: { attributes: { NAME: string } }[] } }) =>
    catalogItems.features.map(({ attributes }) => attributes.NAME)
  const newest = await identify({})
  expect(names(newest)[0]).toMatch(/^2025/)
  expect(newest.properties.Values[0]).toBe(newest.value.replaceAll(',', ''))
  const older = await identify({ mosaicRule: JSON.stringify({ where: "NAME LIKE '2016%'" }) })
  expect(names(older).every((name) => name.startsWith('2016'))).toBe(true)
  expect(older.value).not.toBe(newest.value)
  const byDate = { mosaicMethod: 'corvaneMosaicAttribute', sortField: 'TAKEN', sortValue: 0, ascending: true }
  expect((await identify({ mosaicRule: JSON.stringify(byDate) })).value).toBe(older.value)
  const locked = { mosaicMethod: 'corvaneMosaicLockRaster', lockRasterIds: [] }
  expect((await identify({ mosaicRule: JSON.stringify(locked) })).value).toBe('NoData')

  const extract = (BandIDs: number[], Raster?: object) => ({
    rasterFunction: 'ExtractBand',
    rasterFunctionArguments: { BandIDs, Raster },
  })
  const rules = JSON.stringify([{ rasterFunction: 'Infrared' }, extract([2, 1], extract([3, 0, 1]))])
  const [red, green, , infrared] = newest.value.split(', ')
  expect((await identify({ renderingRules: rules })).processedValues).toEqual([
    [infrared, red, green].join(', '),
    [green, red].join(', '),
  ])
})

test("measures a tower's height by its lean and by its shadow", async () => {
  const [tower] = createBuildings().sort((a, b) => b.stories - a.stories)
  const { west, south } = footprintOf(tower)
  const height = tower.stories * storyHeight
  const offset = (azimuth: number, length: number) => {
    const angle = (azimuth * Math.PI) / 180
    return pointAt(west + Math.sin(angle) * length * height, south + Math.cos(angle) * length * height)
  }
  const degrees = Math.PI / 180
  const base = pointAt(west, south)
  // The viewing angle and the position of the sun during the newer flight.
  const [top, shadow] = [offset(70, Math.tan(20 * degrees)), offset(305, 1 / Math.tan(54 * degrees))]
  const measure = (operation: string, from: object, to: object, linearUnit = 'corvaneMeters') =>
    getJson(
      '/measure',
      {
        measureOperation: `corvaneMensuration${operation}`,
        fromGeometry: JSON.stringify(from),
        toGeometry: JSON.stringify(to),
        linearUnit,
      },
      'AerialPictures',
    )
  for (const [operation, from, to] of [
    ['HeightFromBaseAndTop', base, top],
    ['HeightFromBaseAndTopShadow', base, shadow],
    ['HeightFromTopAndTopShadow', top, shadow],
  ] as const) {
    const result = await measure(operation, from, to)
    expect(result.height.value).toBeCloseTo(height, 1)
    expect(result).toMatchObject({ sensorName: 'Plains Survey M3', height: { unit: 'corvaneMeters' } })
  }
  const feet = (await measure('HeightFromBaseAndTop', base, top, 'corvaneFeet')).height.value
  expect(feet).toBeCloseTo(height / 0.3048, 0)
  expect(await measure('HeightFromBaseAndTop', top, base)).toMatchObject({ error: { code: 400 } })
  // Distances and angles are measured on the ellipsoid, as everywhere else.
  const { distance, azimuthAngle } = await measure('DistanceAndAngle', pointAt(0, 0), pointAt(800, 300))
  const [from, to] = [toDegrees(0, 0), toDegrees(800, 300)]
  const { s12, azi1 } = Geodesic.WGS84.Inverse(from[1], from[0], to[1], to[0])
  expect([distance.value, azimuthAngle.value]).toEqual([expect.closeTo(s12!, 3), expect.closeTo(azi1!, 3)])
  expect(await measure('Point', pointAt(9000, 0), {})).toMatchObject({ error: { code: 400 } })
})
