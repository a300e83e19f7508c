import { expect, inject, test } from 'vitest'
import { writeRaster } from '../formats/GeoRaster'

const root = inject('services')
const services = `${root}/server/rest/services`
const [analysis, reports, density] = ['Analysis', 'Reports', 'Density'].map(
  (name) => `${services}/Planning/${name}/GPServer`,
)
const degrees = { wkid: 4326 }
const features = (...geometries: object[]) =>
  JSON.stringify({ features: geometries.map((geometry) => ({ geometry })), spatialReference: degrees })
const center = { x: -96.7026, y: 40.8136 }
/** 500 m in degrees, to the east and to the north. */
const [dx, dy] = [0.00593, 0.0045]
const Area = features({
  rings: [
    [
      [center.x - dx, center.y - dy],
      [center.x - dx, center.y + dy],
      [center.x + dx, center.y + dy],
      [center.x + dx, center.y - dy],
      [center.x - dx, center.y - dy],
    ],
  ],
})

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
type Json = any

async function post(url: string, parameters: Record<string, string> = {}): Promise<Json> {
  const body = new URLSearchParams({ f: 'json', ...parameters })
  return (await fetch(url, { method: 'POST', body })).json()
}

/** Returns the results by name. */
async function execute(task: string, parameters: Record<string, string>): Promise<Json> {
  const { results, error } = await post(`${task}/execute`, parameters)
  if (error) throw new Error(error.message)
  return Object.fromEntries(results.map(({ paramName, value }: Json) => [paramName, value]))
}

const rowsOf = (set: Json) => set.features.map(({ attributes }: Json) => attributes)

async function upload(data: Uint8Array | string, name: string): Promise<Json> {
  const form = new FormData()
  form.set('file', new Blob([data]), name)
  form.set('f', 'json')
  return (await fetch(`${reports}/uploads/upload`, { method: 'POST', body: form })).json()
}

test('an area with many corners contains the same features as a simple one', async () => {
  const [[left, bottom], , [right, top]] = JSON.parse(Area).features[0].geometry.rings[0]
  const steps = Array.from({ length: 100 }, (_, index) => index / 100)
  const ring = [
    ...steps.map((part) => [left, bottom + part * (top - bottom)]),
    ...steps.map((part) => [left + part * (right - left), top]),
    ...steps.map((part) => [right, top - part * (top - bottom)]),
    ...steps.map((part) => [right - part * (right - left), bottom]),
    [left, bottom],
  ]
  const [simple, detailed] = await Promise.all(
    [Area, features({ rings: [ring] })].map((Area) =>
      execute(`${analysis}/SummarizeNearby`, { Area, Kinds: '["Parcels"]' }),
    ),
  )
  const [[{ NUMBER }]] = [simple, detailed].map(({ Summary }) => rowsOf(Summary))
  expect(NUMBER).toBeGreaterThan(100)
  expect(rowsOf(detailed.Summary)[0].NUMBER).toBe(NUMBER)
})

test('features in an area are counted and measured, and a distance extends the area', async () => {
  const Kinds = '["Streets", "Parcels"]'
  const withoutDistance = await execute(`${analysis}/SummarizeNearby`, {
    Area,
    Kinds,
    Distance: '{"units": "corvaneMeters"}',
  })
  const [streets, parcels] = rowsOf(withoutDistance.Summary)
  expect(rowsOf(withoutDistance.Reach)[0].HECTARES).toBeCloseTo(100, -1)
  // There is a street every 120 m in both directions, with parcels between them.
  expect(streets).toMatchObject({ KIND: 'Streets', UNIT: 'km' })
  expect(streets.AMOUNT).toBeGreaterThan(14)
  expect(streets.AMOUNT).toBeLessThan(19)
  expect(parcels.AMOUNT).toBeGreaterThan(60)
  expect(parcels.AMOUNT).toBeLessThan(75)
  const withDistance = await execute(`${analysis}/SummarizeNearby`, {
    Area,
    Kinds,
    Distance: '{"distance": 0.5, "units": "corvaneKilometers"}',
  })
  expect(rowsOf(withDistance.Summary)[1].NUMBER).toBeGreaterThan(parcels.NUMBER * 2)
})

test('adjacent areas, such as all districts, are searched as a single one', async () => {
  const districts = await post(`${services}/Districts/MapServer/0/query`, { where: '1=1', outSR: '102100' })
  const { Reach } = await execute(`${analysis}/SummarizeNearby`, {
    Area: JSON.stringify(districts),
    Kinds: '["Monuments"]',
    Distance: '{"distance": 100, "units": "corvaneMeters"}',
  })
  expect(Reach.features[0].geometry.rings).toHaveLength(1)
})

test('the nearest features of each type have their distances, in the requested coordinate system', async () => {
  const withoutLocation = { points: [] }
  const { Nearest, Ways, Distances } = await execute(`${analysis}/FindNearest`, {
    Places: features(withoutLocation, center),
    Kinds: '["Trees", "Street lamps"]',
    Number: '3',
    'env:outSR': '4326',
  })
  expect(rowsOf(Distances).map(({ PLACE }: Json) => PLACE)).toEqual(Array(6).fill(2))
  const meters = rowsOf(Distances).map(({ METRES }: Json) => METRES)
  expect(meters).toEqual(meters.toSorted((a: number, b: number) => a - b))
  const [{ geometry }] = Nearest.features
  const groundDistance =
    Math.hypot((geometry.x - center.x) * Math.cos(0.7123), geometry.y - center.y) * 111_200
  expect(groundDistance).toBeCloseTo(meters[0], -1)
  expect(Ways.features[0].geometry.paths[0][0]).toEqual([expect.closeTo(center.x), expect.closeTo(center.y)])
})

test('point density is available as a GeoTIFF and on a map, and a profile can follow a line through it', async () => {
  const submitted = await post(`${density}/MapDensity/submitJob`, { Points: features(center) })
  const job = `${density}/MapDensity/jobs/${submitted.jobId}`
  await expect.poll(async () => (await post(job)).jobStatus).toBe('corvaneJobSucceeded')
  const { value } = await post(`${job}/results/Density`, { returnType: 'data' })
  const { value: image } = await post(`${job}/results/Density`, { imageSR: '102100' })
  const { xmin, xmax } = image.mapImage.extent
  expect(xmax - xmin).toBeGreaterThan(500 / Math.cos(0.7123))
  expect(xmax - xmin).toBeLessThan(1000 / Math.cos(0.7123))
  const { layers } = await post(`${services}/Planning/Density/MapServer/jobs/${submitted.jobId}`)
  expect(layers.map(({ name }: Json) => name)).toEqual(['Location with the highest density', 'Density'])

  const Line = features({
    paths: [
      [
        [center.x - 0.004, center.y],
        [center.x + 0.004, center.y],
      ],
    ],
  })
  const Surface = JSON.stringify({ url: value.url })
  const { Profile, Length, Highest } = await execute(`${analysis}/DrawProfile`, {
    Line,
    Surface,
    Steps: '41',
  })
  expect(Length).toEqual({ distance: expect.closeTo(675, -1), units: 'corvaneMeters' })
  const heights = rowsOf(Profile).map(({ VALUE }: Json) => VALUE ?? 0)
  expect(heights.indexOf(Math.max(...heights))).toBeGreaterThan(18)
  expect(heights.indexOf(Math.max(...heights))).toBeLessThan(22)
  // The densities around a point add up to 1. They form a hill that is three times as high as a cylinder with the same
  // radius and volume.
  expect(Highest).toBeCloseTo(3 / (Math.PI * 0.25 ** 2), 0)

  const attributes = { POP: 0, pop: 1 }
  const Points = JSON.stringify({ features: [{ geometry: center, attributes }], spatialReference: degrees })
  const weighted = await execute(`${density}/MapDensity`, { Points, Weight: 'pop' })
  expect(weighted.Highest).toBeGreaterThan(0)

  const { itemID } = (await upload('no raster', 'heights.tif')).item
  const failed = post(`${analysis}/DrawProfile/execute`, { Line, Surface: JSON.stringify({ itemID }) })
  expect(await failed).toMatchObject({ error: { code: 400, message: '"heights.tif" isn\'t a GeoTIFF.' } })
})

test('a profile follows its line around corners and through all of its parts', async () => {
  const [{ x, y }, east, north] = [center, dx, dy]
  const paths = [
    [
      [x, y],
      [x + east, y],
      [x + east, y + north],
    ],
    [
      [x - east, y],
      [x - 2 * east, y],
    ],
  ]
  const parameters = { Line: features({ paths }), Steps: '4' }
  const { Profile, Points, Length } = await execute(`${analysis}/DrawProfile`, parameters)
  const meters = rowsOf(Profile).map(({ METRES }: Json) => METRES)
  expect(Length.distance / 3).toBeCloseTo(500, -1)
  expect(meters).toEqual([0, 1, 2, 3].map((part) => expect.closeTo((part * Length.distance) / 3, -1)))
  expect(Points.features).toHaveLength(4)
  const raster = writeRaster({
    values: [1_234_567],
    width: 1,
    height: 1,
    corner: [-2e7, 2e7],
    cellSize: [4e7, 4e7],
    wkid: 3857,
  })
  const { itemID } = (await upload(raster, 'codes.tif')).item
  const Surface = JSON.stringify({ itemID })
  expect((await execute(`${analysis}/DrawProfile`, { ...parameters, Surface })).Highest).toBe(1_234_567)
})

test('two buildings that are too close together are found from either of them', async () => {
  const { Gaps } = await execute(`${reports}/CheckSpacing`, { Area })
  const pair = Gaps.features.find(({ attributes }: Json) => attributes.FIRST !== attributes.SECOND)
  const layer = `${services}/Planning/LandAndBuildings/MapServer/1/query`
  const counts = [pair.attributes.FIRST, pair.attributes.SECOND].map(async (address: string) => {
    const where = `ADDRESS = '${address}'`
    const { features: found } = await post(layer, { where, outSR: '4326', returnGeometry: 'true' })
    const { Gaps: gaps } = await execute(`${reports}/CheckSpacing`, { Area: features(found[0].geometry) })
    const names = gaps.features.map(({ attributes }: Json) => [attributes.FIRST, attributes.SECOND].sort())
    return names.filter(
      ([a, b]: string[]) => `${[a, b]}` === `${Object.values(pair.attributes).slice(0, 2).sort()}`,
    ).length
  })
  expect(await Promise.all(counts)).toEqual([1, 1])
})

test('rows of an uploaded table are matched to places by the best column', async () => {
  const { success, item } = await upload('Fee,District\n5,downtown\n7, East Park \n9,Atlantis\n', 'fees.csv')
  expect(success).toBe(true)
  const Places = 'Districts by their name'
  const { Joined, Left_Over, Count } = await execute(`${reports}/JoinTable`, {
    Places,
    Table: JSON.stringify({ itemID: item.itemID }),
  })
  expect(rowsOf(Joined)).toEqual([
    { PLACE: 'Downtown', District: 'downtown', Fee: 5 },
    { PLACE: 'East Park', District: 'East Park', Fee: 7 },
  ])
  expect(rowsOf(Left_Over)).toEqual([{ Fee: 9, District: 'Atlantis' }])
  expect(Count).toBe(2)
  const similar = JSON.stringify({ features: [{ attributes: { NAME: 'Downtown', name: 'Haymarket' } }] })
  const byColumn = await execute(`${reports}/JoinTable`, { Places, Rows: similar, Column: 'name' })
  expect(rowsOf(byColumn.Joined)).toMatchObject([{ PLACE: 'Haymarket' }])
  // The map has two parts of Cyprus.
  const cyprus = JSON.stringify({ features: [{ attributes: { code: 'CY' } }] })
  const parts = await execute(`${reports}/JoinTable`, { Places: 'Countries by their code', Rows: cyprus })
  expect([parts.Joined.features.length, parts.Count]).toEqual([2, 1])
  const Rows = JSON.stringify({ features: [{ attributes: { name: 'Haymarket' } }] })
  const all = await execute(`${reports}/JoinTable`, { Places, Rows, Keep_All: 'true' })
  expect(all.Joined.features).toHaveLength(9)
})

test('all rows of a file form one table, whatever their geometry types, and keep their own columns', async () => {
  const shapes = ['Point', 'LineString', 'MultiPoint'].map((type, index) => ({
    type: 'Feature',
    geometry: {
      type,
      coordinates: index
        ? [
            [0, 0],
            [1, 1],
          ]
        : [0, 0],
    },
    properties: {
      District: ['Downtown', 'East Park', 'Haymarket'][index],
      PLACE: index,
      shape: 'own',
      day: '2025-06-01',
    },
  }))
  const { item } = await upload(JSON.stringify({ type: 'FeatureCollection', features: shapes }), 'a.geojson')
  const { Joined } = await execute(`${reports}/JoinTable`, {
    Places: 'Districts by their name',
    Table: JSON.stringify({ itemID: item.itemID }),
  })
  expect(rowsOf(Joined)).toEqual(
    ['Downtown', 'East Park', 'Haymarket'].map((PLACE, PLACE_1) => ({
      PLACE,
      District: PLACE,
      PLACE_1,
      shape_1: 'own',
      day: '2025-06-01',
    })),
  )
  expect(Joined.fields).toContainEqual({ name: 'PLACE_1', alias: 'PLACE', type: 'corvaneFieldTypeInteger' })
  expect(Joined.features[0].geometry.rings).not.toHaveLength(0)
})

test('uploads that are too large, empty, cut off, or expired are refused with a reason', async () => {
  const { maxUploadFileSize } = await post(`${reports}/uploads/info`)
  const large = await upload(new Uint8Array(maxUploadFileSize * 1024 * 1024 + 1), 'large.csv')
  expect(large).toMatchObject({ error: { code: 413, message: /too large/ } })
  expect(await upload('', 'empty.csv')).toMatchObject({ error: { code: 400 } })
  const truncated = await fetch(`${reports}/uploads/upload`, {
    method: 'POST',
    headers: { 'content-type': 'multipart/form-data; boundary=end' },
    body: '--end\r\nContent-Disposition: form-data; name="file"; filename="a.csv"\r\n\r\nName\nDep',
  })
  expect(await truncated.json()).toMatchObject({ error: { code: 400 } })
  const Table = '{"itemID": "gone"}'
  expect(await post(`${reports}/JoinTable/execute`, { Table })).toMatchObject({
    error: { message: 'The uploaded file is no longer available. Upload it again.' },
  })
  // Older servers don't accept files.
  const old = `${services}/Planning/Monuments/GPServer`
  expect(await post(old)).toMatchObject({ currentVersion: 10 })
  expect(await post(`${old}/uploads/info`)).toMatchObject({ error: { code: 404 } })
})

test('a long job reports its progress, and canceling it makes room for others immediately', async () => {
  const task = `${reports}/CheckSpacing`
  const jobs = [await post(`${task}/submitJob`), await post(`${task}/submitJob`)]
  await expect
    .poll(async () => (await post(`${task}/jobs/${jobs[1].jobId}`)).messages.at(-1)?.description)
    .toMatch(/^Checked \d+ of \d{3,} blocks/)
  for (const { jobId } of jobs) await post(`${task}/jobs/${jobId}/cancel`)
  // Only two jobs run at the same time.
  const startedAt = Date.now()
  const { Count } = await execute(task, { Area: features(center) })
  expect(Date.now() - startedAt).toBeLessThan(5000)
  expect(Count).toBeGreaterThanOrEqual(0)
  // The job may run in another process, which is notified later.
  await expect
    .poll(async () => (await post(`${task}/jobs/${jobs[0].jobId}`)).jobStatus)
    .toBe('corvaneJobCancelled')
})

test('a job that fails midway keeps its messages and says why', async () => {
  const task = `${reports}/RateNoise`
  const { jobId } = await post(`${task}/submitJob`, { Area })
  await expect.poll(async () => (await post(`${task}/jobs/${jobId}`)).jobStatus).toBe('corvaneJobFailed')
  const { messages } = await post(`${task}/jobs/${jobId}`)
  expect(messages.map(({ type }: Json) => type.replace('corvaneJobMessageType', ''))).toEqual([
    'Informative',
    'Error',
  ])
  expect(messages[1].description).toMatch(/can't be opened/)
})

test('a task with many types of conditions finds the cities that match all of them', async () => {
  const { Cities, List, Count } = await execute(`${services}/Settlement/Selection/GPServer/SelectCities`, {
    Country_Codes: '["de", "fr"]',
    Kinds: '["National capital", "Regional capital"]',
    South: '50',
    Near: features({ x: 13.4, y: 52.5 }),
    Distance: '{"distance": 300, "units": "corvaneMiles"}',
    Without_Names: '["Berlin"]',
    Population_From: '500000',
    Order: 'Name',
    Descending: 'false',
    With_Table: 'true',
  })
  const names = rowsOf(List).map(({ NAME }: Json) => NAME)
  expect(names).toContain('Hamburg')
  expect(names).not.toContain('Berlin')
  expect(names).toEqual(names.toSorted())
  expect(Cities.features).toHaveLength(Count)
})

test('each task describes itself, and has a help page', async () => {
  const { parameters, helpUrl, executionType } = await post(`${reports}/JoinTable`)
  expect(executionType).toBe('corvaneExecutionTypeAsynchronous')
  const byName = Object.fromEntries(parameters.map((parameter: Json) => [parameter.name, parameter]))
  expect(byName.Area).toMatchObject({
    displayName: 'Limit to this area',
    category: 'Places',
    direction: 'corvaneGPParameterDirectionInput',
    parameterType: 'corvaneGPParameterTypeOptional',
    defaultValue: { geometryType: 'corvaneGeometryPolygon', features: [] },
  })
  expect(byName.Joined.defaultValue.fields[0].name).toBe('PLACE')
  const page = await fetch(helpUrl)
  expect(page.headers.get('content-type')).toMatch(/html/)
  expect(await page.text()).toContain('Limit to this area')
})
