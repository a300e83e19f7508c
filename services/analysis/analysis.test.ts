import { Geodesic } from 'geographiclib-geodesic'
import { beforeAll, expect, inject, test } from 'vitest'
import readCsv from '../formats/readCsv'

const root = inject('services')
const { publisher, viewer } = inject('accounts')
const portal = `${root}/portal/sharing/rest`
const analysis = `${root}/server/rest/services/Utilities/Analysis/GPServer`
const world = `${root}/server/rest/services/World/MapServer`
const counties = { url: `${root}/demo/server/rest/services/UnitedStatesCounties/FeatureServer/0` }
const reports = { url: `${root}/server/rest/services/DataReview/FeatureServer/2` }
const trees = { url: `${root}/server/rest/services/Planning/LandAndBuildings/FeatureServer/3` }

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
type Json = any

let token: string

beforeAll(async () => {
  token = (await post(`${portal}/generateToken`, { ...publisher })).token
})

async function post(url: string, parameters: Record<string, unknown> = {}): Promise<Json> {
  const texts = Object.entries(parameters).map(([name, value]) => [
    name,
    typeof value === 'string' ? value : JSON.stringify(value),
  ])
  const body = new URLSearchParams({ f: 'json', ...Object.fromEntries(texts) })
  return (await fetch(url, { method: 'POST', body })).json()
}

/** The results by name. */
async function run(tool: string, parameters: Record<string, unknown>): Promise<Json> {
  const { results, error } = await post(`${analysis}/${tool}/execute`, { token, ...parameters })
  if (error) throw new Error([error.message, ...error.details].join(' '))
  return Object.fromEntries(results.map(({ paramName, value }: Json) => [paramName, value]))
}

const rowsOf = (layer: Json) => layer.featureSet.features.map(({ attributes }: Json) => attributes)

const spatialReference = { wkid: 102100 }

/** Squares near the equator. The lower left corner and the side of each are in kilometers on the map. */
function squares(name: string, list: [x: number, y: number, side: number, value: number, kind?: string][]) {
  return collection(
    name,
    'Polygon',
    list.map(([x, y, side, VALUE, KIND = null]) => {
      const [west, south, east, north] = [x, y, x + side, y + side].map((km) => km * 1000)
      const ring = [
        [west, south],
        [west, north],
        [east, north],
        [east, south],
        [west, south],
      ]
      return { geometry: { rings: [ring] }, attributes: { VALUE, KIND } }
    }),
  )
}

function points(name: string, list: [x: number, y: number, value?: number][]) {
  return collection(
    name,
    'Point',
    list.map(([x, y, VALUE = 1]) => ({ geometry: { x: x * 1000, y: y * 1000 }, attributes: { VALUE } })),
  )
}

function collection(name: string, kind: string, features: object[]) {
  const fields = [
    { name: 'VALUE', type: 'corvaneFieldTypeDouble', alias: 'Value' },
    { name: 'KIND', type: 'corvaneFieldTypeString', alias: 'Kind' },
  ]
  const geometryType = `corvaneGeometry${kind}`
  return {
    layerDefinition: { name, fields, geometryType },
    featureSet: { features, geometryType, spatialReference },
  }
}

const blocks = squares('Blocks', [
  [0, 0, 2, 10, 'a'],
  [2, 0, 2, 20, 'a'],
  [6, 0, 2, 30, 'b'],
])

test('only users with the right to run analyses can start one', async () => {
  const parameters = { inputLayer: blocks, distances: [1] }
  const submit = (overrides: object) =>
    post(`${analysis}/CreateBuffers/submitJob`, { ...parameters, ...overrides })
  expect(await submit({})).toMatchObject({ error: { code: 499 } })
  const other = (await post(`${portal}/generateToken`, { ...viewer })).token
  expect(await submit({ token: other })).toMatchObject({ error: { code: 403 } })
  expect(await submit({ token })).toMatchObject({ jobStatus: expect.stringMatching(/^corvaneJob/) })
})

test("a buffer's distance is right on the ellipsoid, and a buffer can cross the date line", async () => {
  const feature = { geometry: { x: 10, y: 60, spatialReference: { wkid: 4326 } } }
  const context = { outSR: { wkid: 4326 } }
  const { bufferLayer } = await run('CreateBuffers', {
    inputLayer: { featureSet: { features: [feature] } },
    distances: [100, 50],
    units: 'Kilometers',
    context,
  })
  expect(rowsOf(bufferLayer).map(({ BUFF_DIST }: Json) => BUFF_DIST)).toEqual([50, 100])
  for (const [x, y] of bufferLayer.featureSet.features[1].geometry.rings[0])
    expect(Geodesic.WGS84.Inverse(60, 10, y, x).s12! / 1000).toBeCloseTo(100, 2)
  const point = { geometry: { x: 179.9, y: 0, spatialReference: { wkid: 4326 } } }
  const result = await run('CreateBuffers', {
    inputLayer: { featureSet: { features: [point] } },
    distances: [28],
    units: 'Miles',
    context,
  })
  expect(result.bufferLayer.featureSet.features[0].geometry.rings).toHaveLength(2)
  // Filters have to find it.
  expect(rowsOf(result.bufferLayer)).toMatchObject([{ BUFF_DIST: 28 }])
})

test('a long border is inside its buffer, as on the map', async () => {
  const path = [
    [0, 5e6],
    [5e5, 5.5e6],
  ]
  const border = collection('Border', 'Polyline', [{ geometry: { paths: [path] }, attributes: {} }])
  const { bufferLayer } = await run('CreateBuffers', { inputLayer: border, distances: [500] })
  const { aggregatedLayer } = await run('AggregatePoints', {
    pointLayer: points('Middle', [[250, 5250]]),
    polygonLayer: bufferLayer,
  })
  expect(rowsOf(aggregatedLayer)).toMatchObject([{ COUNT: 1 }])
})

test('buffers can be merged, and rings leave out the inner buffer', async () => {
  const inputLayer = points('Places', [
    [0, 0],
    [1, 0],
  ])
  const parameters = {
    inputLayer,
    distances: [1, 2],
    units: 'Kilometers',
    dissolveType: 'Dissolve',
    ringType: 'Rings',
  }
  const { bufferLayer } = await run('CreateBuffers', parameters)
  const [inner, outer] = bufferLayer.featureSet.features
  expect(inner.geometry.rings).toHaveLength(1)
  expect(outer.geometry.rings).toHaveLength(2)
})

test('points count toward the area that contains them, and areas in proportion to the part inside', async () => {
  const places = points('Places', [
    [1, 1, 5],
    [1.5, 0.5, 7],
    [3, 1, 1],
    [9, 9, 100],
  ])
  const { aggregatedLayer } = await run('AggregatePoints', {
    pointLayer: places,
    polygonLayer: blocks,
    keepBoundariesWithNoPoints: false,
    summaryFields: ['VALUE Sum', 'value Mean', 'VALUE Max'],
  })
  expect(rowsOf(aggregatedLayer)).toMatchObject([
    { VALUE: 10, COUNT: 2, SUM_VALUE: 12, MEAN_VALUE: 6, MAX_VALUE: 7 },
    { VALUE: 20, COUNT: 1, SUM_VALUE: 1 },
  ])
  // The map shows the requested statistic.
  expect(aggregatedLayer.layerDefinition.drawingInfo.renderer).toMatchObject({
    field: 'SUM_VALUE',
    classBreakInfos: [{ classMaxValue: 1 }, { classMaxValue: 12 }],
  })
  // The area covers a quarter of the first block.
  const { resultLayer } = await run('SummarizeWithin', {
    sumWithinLayer: squares('Area', [[1, 0, 1, 0]]),
    summaryLayer: blocks,
    summaryFields: ['VALUE Sum'],
  })
  const [row] = rowsOf(resultLayer)
  expect(row.COUNT).toBe(1)
  expect(row.SUM_VALUE).toBeCloseTo(2.5, 3)
  // The ellipsoid is slightly smaller than the map's sphere.
  expect(row.SUM_AREA).toBeCloseTo(0.993, 2)
  // Half of a large area counts half, although its long sides aren't the shortest lines on the ground.
  const large = await run('SummarizeWithin', {
    sumWithinLayer: squares('Area', [[-2000, 6000, 4000, 0]]),
    summaryLayer: squares('Country', [[0, 6000, 4000, 10]]),
    summaryFields: ['VALUE Sum'],
  })
  expect(rowsOf(large.resultLayer)[0].SUM_VALUE).toBeCloseTo(5, 3)
})

test('nearby features are counted up to each distance', async () => {
  const summaryLayer = points('Shops', [
    [1, 0],
    [0, 2.9],
    [0, 3.1],
  ])
  const { resultLayer } = await run('SummarizeNearby', {
    sumNearbyLayer: points('Home', [[0, 0]]),
    summaryLayer,
    distances: [3, 2],
    units: 'Kilometers',
  })
  expect(rowsOf(resultLayer).map(({ COUNT }: Json) => COUNT)).toEqual([1, 2])
})

test('the nearest features are nearest on the ground, not on the map', async () => {
  const layerAt = (...list: [number, number][]) => ({
    featureSet: {
      features: list.map(([x, y]) => ({ geometry: { x, y }, attributes: { OBJECTID: Math.round(y), y } })),
      spatialReference: { wkid: 4326 },
    },
  })
  const nearLayer = layerAt([0, 67.9], [0, 72], [40, 0])
  const { nearestLayer, connectingLinesLayer } = await run('FindNearest', {
    analysisLayer: layerAt([0, 70]),
    nearLayer,
    maxCount: 2,
    units: 'Kilometers',
  })
  expect(rowsOf(nearestLayer).map(({ y }: Json) => y)).toEqual([72, 67.9])
  for (const { y, DISTANCE } of rowsOf(nearestLayer))
    expect(DISTANCE).toBeCloseTo(Geodesic.WGS84.Inverse(70, 0, y, 0).s12! / 1000, 3)
  expect(rowsOf(connectingLinesLayer)).toMatchObject([
    { FROM_ID: 70, TO_ID: 72 },
    { FROM_ID: 70, TO_ID: 68 },
  ])
  // On the ellipsoid, the shortest line between the country's southern corners is far away from this town.
  const country = squares('Country', [[0, 6000, 4000, 0]])
  const town = await run('FindNearest', { analysisLayer: points('Town', [[2000, 5980]]), nearLayer: country })
  expect(rowsOf(town.nearestLayer)).toMatchObject([{ DISTANCE: expect.closeTo(13.548, 2) }])
  const limited = await run('FindNearest', { analysisLayer: layerAt([0, 70]), nearLayer, searchCutoff: 100 })
  expect(rowsOf(limited.nearestLayer)).toEqual([])
})

test('records can be joined by location and by value', async () => {
  const targetLayer = points('Places', [
    [1, 1, 10],
    [7, 1, 20],
    [9, 9, 30],
  ])
  const join = async (overrides: object) =>
    rowsOf((await run('JoinFeatures', { targetLayer, joinLayer: blocks, ...overrides })).outputLayer)
  expect(await join({ spatialRelationship: 'within', joinOperation: 'JoinOneToMany' })).toMatchObject([
    { VALUE: 10, VALUE_1: 10, KIND_1: 'a' },
    { VALUE: 20, VALUE_1: 30, KIND_1: 'b' },
  ])
  expect(
    await join({ targetField: 'VALUE', joinField: 'VALUE', summaryFields: ['VALUE Sum'] }),
  ).toMatchObject([
    { JOIN_COUNT: 1, SUM_VALUE: 10 },
    { JOIN_COUNT: 1, SUM_VALUE: 20 },
    { JOIN_COUNT: 1, SUM_VALUE: 30 },
  ])
  const byDate = { targetField: 'reviewdateutc', joinField: 'reviewdateutc' }
  expect(await join({ targetLayer: reports, joinLayer: reports, ...byDate })).not.toEqual([])
})

test('an overlay can keep what two layers have in common, everything, or what is outside the second one', async () => {
  const parameters = { inputLayer: blocks, overlayLayer: squares('Flood', [[1, 1, 2, 99]]) }
  const areas = async (overlayType: string) => {
    const { outputLayer } = await run('OverlayLayers', { ...parameters, overlayType })
    return outputLayer.featureSet.features.map(({ geometry, attributes }: Json) => [
      attributes.VALUE,
      attributes.VALUE_1,
      Math.round(areaOf(geometry) / 1e4) / 100,
    ])
  }
  expect(await areas('Intersect')).toEqual([
    [10, 99, 1],
    [20, 99, 1],
  ])
  expect(await areas('Erase')).toEqual([
    [10, undefined, 3],
    [20, undefined, 3],
    [30, undefined, 4],
  ])
  expect(await areas('Union')).toEqual([
    [10, 99, 1],
    [20, 99, 1],
    [10, null, 3],
    [20, null, 3],
    [30, null, 4],
    [null, 99, 2],
  ])
})

function areaOf({ rings }: { rings: number[][][] }): number {
  const sum = rings.flatMap((ring) => ring.slice(1).map(([x, y], i) => ring[i][0] * y - x * ring[i][1]))
  return Math.abs(sum.reduce((a, b) => a + b, 0)) / 2
}

test("areas that only touch don't count as overlapping", async () => {
  // One bed covers a quarter of the first block and touches the second. The other bed only touches the first.
  const beds = squares('Beds', [
    [1, 0, 1, 1],
    [-2, 0, 2, 2],
  ])
  const sizesOf = (layer: Json) =>
    layer.featureSet.features.map(({ geometry }: Json) => Math.round(areaOf(geometry) / 1e5) / 10)
  const { outputLayer } = await run('OverlayLayers', {
    inputLayer: blocks,
    overlayLayer: beds,
    overlayType: 'Erase',
  })
  expect(sizesOf(outputLayer)).toEqual([3, 4, 4])
  const derive = async (spatialRel: string) => {
    const expressions = [{ selectingLayer: 0, spatialRel }]
    const parameters = { analysisLayer: blocks, inputLayers: [beds], expressions }
    return sizesOf((await run('DeriveNewLocations', parameters)).resultLayer)
  }
  expect(await derive('intersects')).toEqual([1])
  expect(await derive('notIntersects')).toEqual([3, 4, 4])
  for (const clip of [true, false]) {
    const { contentID } = await run('ExtractData', {
      inputLayers: [blocks],
      extent: beds,
      clip,
      dataFormat: 'GeoJSON',
    })
    const { features } = (await (await fetch(contentID.url)).json()) as Json
    expect(features.map(({ properties }: Json) => properties.VALUE)).toEqual([10])
  }
})

test('merging neighbors leaves no gaps, even if rounding has moved their corners off a slanted side', async () => {
  const rings = [
    [
      [0, 0],
      [30.84, 59.4],
      [-13.54, 82.44],
      [-53.25, 27.64],
    ],
    [
      [6.17, 11.88],
      [27.76, 53.46],
      [60.17, 29.09],
      [47.46, -17.1],
    ],
  ]
  const inputLayer = collection(
    'Lots',
    'Polygon',
    rings.map((ring) => ({ geometry: { rings: [[...ring, ring[0]].toReversed()] }, attributes: {} })),
  )
  const { dissolvedLayer } = await run('DissolveBoundaries', { inputLayer })
  const [only, ...more] = dissolvedLayer.featureSet.features
  expect(more).toEqual([])
  expect(only.geometry.rings).toHaveLength(1)
  expect(only.geometry.rings[0].length).toBeLessThanOrEqual(10)
})

test('merging areas closes gaps of a few centimeters', async () => {
  const left = [
    [0, 0],
    [0, 1000],
    [1000, 1000],
    [1000, 800],
    [999.97, 700],
    [999.97, 300],
    [1000, 200],
    [1000, 0],
  ]
  const right = [
    [1000, 0],
    [1000, 1000],
    [2000, 1000],
    [2000, 0],
  ]
  const inputLayer = collection(
    'Fields',
    'Polygon',
    [left, right].map((ring) => ({ geometry: { rings: [[...ring, ring[0]]] }, attributes: {} })),
  )
  const { dissolvedLayer } = await run('DissolveBoundaries', { inputLayer })
  expect(dissolvedLayer.featureSet.features.map(({ geometry }: Json) => geometry.rings.length)).toEqual([1])
})

test('a layer of streets erases itself completely, and lines that run back and forth count twice', async () => {
  // Coordinates with all their digits, as in tables.
  const curve = (row: number) =>
    Array.from({ length: 12 }, (_, x) => [x * 33.3377 + row / 7, 9 * Math.sin(x + row) + row * 7.7123])
  const streets = (name: string, paths: number[][][]) =>
    collection(
      name,
      'Polyline',
      paths.map((path) => ({ geometry: { paths: [path] }, attributes: {} })),
    )
  const town = streets('Streets', [0, 1, 2, 3, 4].map(curve))
  const lengthOf = async (inputLayer: object, overlayLayer: object, overlayType: string) => {
    const { outputLayer } = await run('OverlayLayers', { inputLayer, overlayLayer, overlayType })
    const paths: number[][][] = outputLayer.featureSet.features.flatMap(
      ({ geometry }: Json) => geometry.paths,
    )
    const sides = paths.flatMap((path) =>
      path.slice(1).map(([x, y], i) => Math.hypot(x - path[i][0], y - path[i][1])),
    )
    return sides.reduce((sum, side) => sum + side, 0)
  }
  expect(await lengthOf(town, town, 'Erase')).toBe(0)
  const segment = [
    [0, 0],
    [500, 0],
  ]
  const roundTrip = streets('Round', [[...segment, segment[0]]])
  const park = squares('Park', [[0.4, -1, 2, 1]])
  expect(await lengthOf(roundTrip, park, 'Erase')).toBeCloseTo(800, 0)
  expect(await lengthOf(roundTrip, park, 'Intersect')).toBeCloseTo(200, 0)
  // The second line partly follows an outline that doesn't have the line's vertices.
  const outlinePointAt = (fraction: number) => [4000.3 + 302.7 * fraction, 2000.7 + 698.3 * fraction]
  const shore = { rings: [[outlinePointAt(0), outlinePointAt(1), [5000, 1500], outlinePointAt(0)]] }
  const areas = collection('Areas', 'Polygon', [...park.featureSet.features, { geometry: shore }])
  const lengthsIn = async (paths: number[][][]) => {
    const parameters = { sumWithinLayer: areas, summaryLayer: streets('Ways', paths) }
    const { resultLayer } = await run('SummarizeWithin', parameters)
    return rowsOf(resultLayer).map(({ SUM_LENGTH }: Json) => SUM_LENGTH)
  }
  const lines = [segment, [[4300, 1950], ...[0.1, 0.3, 0.5, 0.7, 0.9].map(outlinePointAt)]]
  const once = await lengthsIn(lines)
  const twice = await lengthsIn(lines.map((line) => [...line, ...line.toReversed().slice(1)]))
  for (const index of [0, 1]) expect(twice[index]).toBeCloseTo(2 * once[index], 4)
})

const degrees = { wkid: 4326 }
/** An island that crosses the date line, a town near each end of it, and one on the other side of the earth. */
const island = {
  rings: [
    [179.2, 180],
    [-180, -179.5],
  ].map(([west, east]) => [
    [west, -17],
    [west, -16],
    [east, -16],
    [east, -17],
    [west, -17],
  ]),
}
const townsAround = [179.15, -179.45, -60].map((x) => ({ geometry: { x, y: -16.5 }, attributes: { x } }))

test('places near an island that crosses the date line are found on both sides', async () => {
  const [islands, towns] = [[{ geometry: island }], townsAround].map((features) => ({
    featureSet: { features, spatialReference: degrees },
  }))
  const { resultLayer } = await run('SummarizeNearby', {
    sumNearbyLayer: islands,
    summaryLayer: towns,
    distances: [10],
  })
  expect(rowsOf(resultLayer)).toMatchObject([{ COUNT: 2 }])
  const { nearestLayer, connectingLinesLayer } = await run('FindNearest', {
    analysisLayer: { featureSet: { features: [townsAround[1]], spatialReference: degrees } },
    nearLayer: { featureSet: { features: [townsAround[2], townsAround[0]], spatialReference: degrees } },
  })
  const [{ x, DISTANCE }] = rowsOf(nearestLayer)
  expect(x).toBe(179.15)
  expect(DISTANCE).toBeCloseTo(Geodesic.WGS84.Inverse(-16.5, 179.15, -16.5, -179.45).s12! / 1000, 3)
  const { paths } = connectingLinesLayer.featureSet.features[0].geometry
  expect(paths).toHaveLength(2)
  for (const [[from], [to]] of paths) expect(Math.abs(to - from)).toBeLessThan(100_000)
})

test('a buffer around a wide area has the right distance everywhere', async () => {
  const [west, south, east, north] = [-120, 50, -70, 60]
  const rings = [
    [
      [west, south],
      [west, north],
      [east, north],
      [east, south],
      [west, south],
    ],
  ]
  const { bufferLayer } = await run('CreateBuffers', {
    inputLayer: { featureSet: { features: [{ geometry: { rings } }], spatialReference: degrees } },
    distances: [100],
    units: 'Kilometers',
    context: { outSR: degrees },
  })
  const latitudes = bufferLayer.featureSet.features[0].geometry.rings[0].map(([, y]: number[]) => y)
  for (const [edge, found] of [
    [north, Math.max(...latitudes)],
    [south, Math.min(...latitudes)],
  ])
    expect(Geodesic.WGS84.Inverse(edge, 0, found, 0).s12! / 1e5).toBeCloseTo(1, 2)
})

test('each record can have its own buffer distance, and records without one are reported', async () => {
  const [first, second, third] = points('Wells', [
    [0, 0, 100],
    [5, 0, 200],
    [9, 0],
  ]).featureSet.features as { attributes: object }[]
  const features = [first, second, { ...third, attributes: null }]
  const inputLayer = { ...points('Wells', []), featureSet: { features, spatialReference } }
  const { results, messages } = await post(`${analysis}/CreateBuffers/execute`, {
    token,
    inputLayer,
    field: 'VALUE',
  })
  expect(rowsOf(results[0].value).map(({ BUFF_DIST }: Json) => BUFF_DIST)).toEqual([100, 200])
  expect(messages.map(({ description }: Json) => description).join()).toContain('1 of 3.')
})

test('boundaries dissolve between areas that touch or have the same values', async () => {
  const dissolve = async (overrides: object) =>
    rowsOf(
      (await run('DissolveBoundaries', { inputLayer: blocks, summaryFields: ['VALUE Sum'], ...overrides }))
        .dissolvedLayer,
    )
  expect(await dissolve({})).toMatchObject([
    { COUNT: 2, SUM_VALUE: 30 },
    { COUNT: 1, SUM_VALUE: 30 },
  ])
  const apart = squares('Apart', [
    [0, 0, 1, 1, 'a'],
    [5, 0, 1, 2, 'a'],
    [1, 0, 1, 4, 'b'],
  ])
  const byKind = { inputLayer: apart, dissolveFields: ['KIND'] }
  expect(await dissolve({ ...byKind, multiPartFeatures: true })).toMatchObject([
    { KIND: 'a', SUM_VALUE: 3 },
    { KIND: 'b', SUM_VALUE: 4 },
  ])
  expect(await dissolve(byKind)).toHaveLength(3)
})

test('merged layers keep all their fields', async () => {
  const { mergedLayer } = await run('MergeLayers', {
    inputLayer: blocks,
    mergeLayer: { ...counties, filter: "STATE_NAME = 'Delaware'" },
  })
  const rows = rowsOf(mergedLayer)
  expect(rows).toHaveLength(6)
  expect(rows[0]).toMatchObject({ VALUE: 10, NAME: null })
  expect(rows[5]).toMatchObject({ VALUE: null, STATE_NAME: 'Delaware' })
  const publicSpace = `${root}/server/rest/services/PublicSpace/FeatureServer`
  const things = await run('MergeLayers', {
    inputLayer: { url: `${publicSpace}/1`, filter: 'KIND = 1' },
    mergeLayer: { url: `${root}/server/rest/services/Neighbourhood/MapServer/0`, filter: "KIND = 'primary'" },
  })
  const kinds = rowsOf(things.mergedLayer).map(({ KIND }: Json) => KIND)
  expect([...new Set(kinds)]).toEqual(['Bench', 'Elementary School'])
  const tableOf = (attributes: object) => ({ features: [{ geometry: { x: 0, y: 0 }, attributes }] })
  const names = await run('MergeLayers', {
    inputLayer: tableOf({ NAME: 'A', name: 'a' }),
    mergeLayer: tableOf({ name: 'b' }),
  })
  expect(rowsOf(names.mergedLayer)).toMatchObject([
    { NAME: 'A', name_1: 'a' },
    { NAME: null, name_1: 'b' },
  ])
  // The pop-up of a column with decimals would show "2,024.00".
  const fields = [{ name: 'PLANTED', type: 'corvaneFieldTypeInteger' }]
  const years = await run('MergeLayers', {
    inputLayer: { ...trees, filter: 'OBJECTID = 1' },
    mergeLayer: { fields, ...tableOf({ PLANTED: 2024 }) },
  })
  expect(years.mergedLayer.layerDefinition.fields).toContainEqual(expect.objectContaining(fields[0]))
  const text = '1970-01-01T00:00:00.000Z'
  const dates = await run('MergeLayers', {
    inputLayer: { fields: [{ name: 'SEEN', type: 'corvaneFieldTypeDate' }], ...tableOf({ SEEN: 0 }) },
    mergeLayer: tableOf({ SEEN: text }),
  })
  expect(rowsOf(dates.mergedLayer)).toMatchObject([{ SEEN: text }, { SEEN: text }])
  const mixedMerge = run('MergeLayers', { inputLayer: blocks, mergeLayer: points('Places', [[0, 0]]) })
  await expect(mixedMerge).rejects.toThrow('aren’t the same type of layer')
})

test('conditions find existing locations and derive new ones', async () => {
  const wells = points('Wells', [[1, 1]])
  const near = { selectingLayer: 0, spatialRel: 'withinDistance', distance: 1.5, units: 'Kilometers' }
  const parameters = { analysisLayer: blocks, inputLayers: [wells, points('Springs', [[90, 90]])] }
  const find = async (...expressions: object[]) =>
    rowsOf((await run('FindExistingLocations', { ...parameters, expressions })).resultLayer).map(
      ({ VALUE }: Json) => VALUE,
    )
  expect(await find(near)).toEqual([10, 20])
  expect(await find(near, { where: 'VALUE > 10' })).toEqual([20])
  expect(await find({ ...near, spatialRel: 'notWithinDistance' })).toEqual([30])
  expect(await find({ selectingLayer: 1, spatialRel: 'notIntersects' })).toEqual([10, 20, 30])
  expect(await find({ where: 'VALUE = 10' }, { operator: 'or', where: "KIND = 'b'" })).toEqual([10, 30])
  await expect(find({ where: 'VALUE = 1; DROP TABLE cities' })).rejects.toThrow('The clause is not valid')
  // This town is 14 km from the long side of a country, as the map shows it.
  const close = await run('FindExistingLocations', {
    analysisLayer: points('Towns', [[2000, 5980]]),
    inputLayers: [squares('Country', [[0, 6000, 4000, 0]])],
    expressions: [{ ...near, distance: 20 }],
  })
  expect(rowsOf(close.resultLayer)).toHaveLength(1)
  const { resultLayer } = await run('DeriveNewLocations', {
    ...parameters,
    expressions: [{ ...near, distance: 0.5 }, { where: 'VALUE < 100' }],
  })
  expect(resultLayer.featureSet.features).toHaveLength(1)
  expect(areaOf(resultLayer.featureSet.features[0].geometry) / 1e6).toBeCloseTo(Math.PI / 4, 1)
})

test('a cluster of high values is found as a hot spot', async () => {
  const grid = Array.from({ length: 400 }, (_, index): [number, number, number] => {
    const [x, y] = [index % 20, Math.floor(index / 20)]
    return [x, y, x > 14 && y > 14 ? 50 + (index % 3) : index % 5]
  })
  const { hotSpotsResultLayer } = await run('FindHotSpots', {
    analysisLayer: points('Cases', grid),
    analysisField: 'VALUE',
    distanceBand: 1.1,
  })
  const rows = rowsOf(hotSpotsResultLayer)
  expect(rows[17 * 20 + 17]).toMatchObject({ NEIGHBORS: 4, GI_BIN: 3 })
  expect(rows[3 * 20 + 3].GI_BIN).toBe(0)
  expect(hotSpotsResultLayer.layerDefinition.drawingInfo.renderer.uniqueValueInfos).toHaveLength(7)
  const few = run('FindHotSpots', { analysisLayer: blocks, analysisField: 'VALUE' })
  await expect(few).rejects.toThrow('At least 30')
})

test('the cells of hot spots run clockwise, as outlines should', async () => {
  const cases = Array.from({ length: 400 }, (_, index): [number, number] => [
    index % 20,
    Math.floor(index / 20),
  ])
  const { hotSpotsResultLayer } = await run('FindHotSpots', { analysisLayer: points('Cases', cases) })
  const { features } = hotSpotsResultLayer.featureSet
  expect(features.length).toBeGreaterThan(100)
  for (const { geometry } of features) {
    const [a, b, c] = geometry.rings[0]
    expect((b[0] - a[0]) * (c[1] - b[1]) - (b[1] - a[1]) * (c[0] - b[0])).toBeLessThan(0)
  }
})

test('classes that would have the same label are merged', async () => {
  const labelsFor = async (...values: number[]) => {
    const { aggregatedLayer } = await run('AggregatePoints', {
      pointLayer: points(
        'Places',
        values.map((value, index) => [index + 0.5, 0.5, value]),
      ),
      polygonLayer: squares(
        'Blocks',
        values.map((_, index) => [index, 0, 1, 0]),
      ),
      summaryFields: ['VALUE Mean'],
    })
    const { classBreakInfos } = aggregatedLayer.layerDefinition.drawingInfo.renderer
    return classBreakInfos.map(({ label }: Json) => label)
  }
  expect(await labelsFor(0.48, 0.48001, 0.48002)).toEqual(['0.48'])
  expect(await labelsFor(1990, 2004, 2021)).toEqual(['1,990', '1,990 – 2,004', '2,004 – 2,021'])
})

test('surfaces show the density of points, and the values between them', async () => {
  const places = points('Places', [
    [0, 0, 10],
    [10, 0, 20],
    [0, 10, 30],
    [10, 10, 40],
  ])
  const density = await run('CalculateDensity', { inputLayer: places, radius: 3, numClasses: 4 })
  const bands = rowsOf(density.resultLayer)
  // The density around a single point is 3 / πr² at its center.
  expect(bands.at(-1).VALUE_MAX).toBeCloseTo(3 / (Math.PI * 9), 2)
  const { predictedPointLayer } = await run('InterpolatePoints', {
    inputLayer: places,
    field: 'VALUE',
    predictAtPointLayer: points('Wanted', [
      [5, 5],
      [10, 0],
    ]),
  })
  const [center, measured] = rowsOf(predictedPointLayer).map(({ PREDICTED }: Json) => PREDICTED)
  expect(center).toBeCloseTo(25, 3)
  expect(measured).toBe(20)
  const classBreaks = density.resultLayer.layerDefinition.drawingInfo.renderer.classBreakInfos
  expect(classBreaks[0].label).toMatch(/^0 – 0\.\d/)
})

test('a surface can have many classes and be limited to areas, even if its values vary from tree to tree', async () => {
  const inputLayer = { ...trees, filter: 'OBJECTID < 300' }
  const { resultLayer } = await run('InterpolatePoints', {
    inputLayer,
    field: 'HEIGHT_M',
    boundingPolygonLayer: { url: `${root}/server/rest/services/Districts/FeatureServer/0` },
    classificationType: 'EqualInterval',
    numClasses: 32,
  })
  expect(rowsOf(resultLayer)).toHaveLength(32)
})

test('a saved result opens as a map, with points on top of areas', async () => {
  const places = points('Places', [
    [0, 0, 10],
    [10, 0, 20],
    [0, 10, 30],
  ])
  const { resultLayer } = await run('InterpolatePoints', {
    inputLayer: places,
    field: 'VALUE',
    predictAtPointLayer: places,
    outputName: 'Between places',
  })
  const item = await post(`${portal}/content/items/${resultLayer.itemId}`, { token })
  const { layers } = await post(item.url, { token })
  expect(layers.map(({ geometryType }: Json) => geometryType)).toEqual([
    'corvaneGeometryPoint',
    'corvaneGeometryPolygon',
  ])
  const { operationalLayers } = await post(`${portal}/content/items/${resultLayer.itemId}/data`, { token })
  expect(operationalLayers.map(({ url }: Json) => url)).toEqual([`${item.url}/1`, `${item.url}/0`])
  await post(`${portal}/content/users/${publisher.username}/items/${resultLayer.itemId}/delete`, { token })
})

test('locations are ranked by how similar they are', async () => {
  const { similarResultLayer } = await run('FindSimilarLocations', {
    inputLayer: blocks,
    inputQuery: 'VALUE = 20',
    searchLayer: blocks,
    analysisFields: ['VALUE'],
  })
  // The standard deviation of 10, 20, 30, and the selected 20 is √50.
  const ranked = rowsOf(similarResultLayer).map(({ VALUE, SIMINDEX }: Json) => [VALUE, SIMINDEX])
  expect(ranked).toEqual([
    [20, 0],
    [10, expect.closeTo(2, 9)],
    [30, expect.closeTo(2, 9)],
  ])
})

test('analyses along the streets find areas, routes, destinations, and facilities', async () => {
  const treesWithIds = (...ids: number[]) => ({ ...trees, filter: `OBJECTID IN (${ids})` })
  const start = treesWithIds(1500)
  const { driveTimeAreasLayer } = await run('CreateDriveTimeAreas', {
    inputLayer: start,
    breakValues: [1, 2],
  })
  const [small, large] = driveTimeAreasLayer.featureSet.features.map(({ geometry }: Json) => areaOf(geometry))
  expect(large).toBeGreaterThan(2 * small)
  const stopsLayer = { ...trees, filter: 'OBJECTID <= 60' }
  const { routesLayer, assignedStopsLayer } = await run('PlanRoutes', {
    stopsLayer,
    startLayer: start,
    routeCount: 3,
  })
  expect(rowsOf(routesLayer).map(({ STOPS }: Json) => STOPS)).toEqual([20, 20, 20])
  const { uniqueValueInfos } = routesLayer.layerDefinition.drawingInfo.renderer
  expect(new Set(uniqueValueInfos.map(({ symbol }: Json) => symbol.color.join())).size).toBe(3)
  expect(
    new Set(rowsOf(assignedStopsLayer).map((row: Json) => `${row.ROUTE_NAME} ${row.SEQUENCE}`)).size,
  ).toBe(60)
  const meetingPlaces = `${root}/server/rest/services/Districts/FeatureServer/3`
  const connections = await run('ConnectOriginsToDestinations', {
    originsLayer: stopsLayer,
    destinationsLayer: { url: meetingPlaces, filter: 'OBJECTID = 1' },
  })
  expect(connections.routesLayer.featureSet.features).toHaveLength(60)
  // The layer's first text field is the city council member.
  expect(rowsOf(connections.routesLayer)[0].ROUTE_NAME).toMatch(/ – Old City Hall$/)
  const matched = await run('ConnectOriginsToDestinations', {
    originsLayer: start,
    destinationsLayer: stopsLayer,
    originsLayerRouteIDField: 'SPECIES',
    destinationsLayerRouteIDField: 'SPECIES',
  })
  const ofSameSpecies = rowsOf(assignedStopsLayer).filter(({ SPECIES }: Json) => SPECIES === 'Bur Oak')
  expect(ofSameSpecies.length).toBeGreaterThan(1)
  expect(rowsOf(matched.routesLayer)).toHaveLength(ofSameSpecies.length)
  const facilities = await run('ChooseBestFacilities', {
    demandLocationLayer: stopsLayer,
    candidateFacilitiesLayer: treesWithIds(30, 3000, 3600),
    candidateCount: 1,
  })
  expect(rowsOf(facilities.assignedFacilitiesLayer)).toMatchObject([{ KIND: 'Chosen', PLACES: 60 }])
  const nearest = await run('FindNearest', {
    analysisLayer: start,
    nearLayer: treesWithIds(30, 1501, 3600),
    measurementType: 'driving-time',
    units: 'Minutes',
  })
  expect(rowsOf(nearest.nearestLayer)).toMatchObject([{ FROM_ID: 1500, NEAR_RANK: 1 }])
  const invalid = run('CreateDriveTimeAreas', { inputLayer: start, breakUnits: 'Miles' })
  await expect(invalid).rejects.toThrow('can’t be measured in miles')
})

test("routes need a depot on a street, and locations that aren't on any street are reported", async () => {
  const [depot, stopsLayer] = [points('Depot', [[0, 0]]), { ...trees, filter: 'OBJECTID <= 20' }]
  const home = { ...trees, filter: 'OBJECTID = 1500' }
  for (const ends of [{ startLayer: depot }, { startLayer: home, endLayer: depot }])
    await expect(run('PlanRoutes', { stopsLayer, routeCount: 2, ...ends })).rejects.toThrow(
      '"Depot" isn’t on any street',
    )
  const parameters = { token, analysisLayer: home, measurementType: 'driving-time', units: 'Hours' }
  const { results, messages } = await post(`${analysis}/FindNearest/execute`, {
    ...parameters,
    nearLayer: depot,
  })
  expect(rowsOf(results[0].value)).toEqual([])
  expect(messages.map(({ description }: Json) => description).join()).toMatch(/no street can be reached/)
})

test('extracted data can be clipped to an area', async () => {
  const { contentID } = await run('ExtractData', {
    inputLayers: [blocks],
    extent: squares('Area', [[0, 0, 1, 0]]),
    clip: true,
    dataFormat: 'GeoJSON',
  })
  const { features } = (await (await fetch(contentID.url)).json()) as Json
  expect(features).toMatchObject([{ properties: { VALUE: 10 } }])
  expect(Math.max(...features[0].geometry.coordinates.flat(3))).toBeLessThan(0.009)
})

test('a saved result is an item with a service that only its owner can see until it is shared', async () => {
  const parameters = { pointLayer: { url: `${world}/0`, filter: "COUNTRY = 'US'" }, polygonLayer: counties }
  const outputName = { serviceProperties: { name: 'Towns <by> county' }, itemProperties: { tags: ['towns'] } }
  const { jobId } = await post(`${analysis}/AggregatePoints/submitJob`, { token, ...parameters, outputName })
  const job = `${analysis}/AggregatePoints/jobs/${jobId}`
  await expect.poll(async () => (await post(job)).jobStatus).toBe('corvaneJobSucceeded')
  const { value } = await post(`${job}/results/aggregatedLayer`)
  expect(value.layerInfo.popupInfo.fieldInfos).toContainEqual(expect.objectContaining({ fieldName: 'COUNT' }))
  const item = await post(`${portal}/content/items/${value.itemId}`, { token })
  expect(item).toMatchObject({
    title: 'Towns <by> county',
    type: 'Feature Service',
    access: 'private',
    tags: ['towns'],
  })
  expect(await post(item.url)).toMatchObject({ error: { code: 499 } })
  const other = (await post(`${portal}/generateToken`, { ...viewer })).token
  expect(await post(`${item.url}/0/query`, { token: other, where: '1=1' })).toMatchObject({
    error: { code: 403 },
  })
  const service = await post(item.url, { token })
  expect(service).toMatchObject({ layers: [{ id: 0 }], tables: [] })
  // Some counties are Pacific islands beyond the date line.
  const { xmin, xmax } = service.initialExtent
  expect([xmin, xmax].map((x) => Math.round(x / 1e6))).toEqual([-24, -7])
  const where = "NAME = 'Lancaster' AND STATE_NAME = 'Nebraska'"
  const { features } = await post(`${item.url}/0/query`, { token, where, outFields: '*' })
  expect(features[0].attributes.COUNT).toBe(features[0].attributes.TOWNS)
  const itemUrl = `${portal}/content/users/${publisher.username}/items/${value.itemId}`
  await post(`${itemUrl}/share`, { token, everyone: 'true' })
  expect(await post(item.url)).toMatchObject({ layers: [{ id: 0 }] })
  await post(`${itemUrl}/delete`, { token })
  expect(await post(item.url, { token })).toMatchObject({ error: { code: 404 } })
})

test("a result can't be saved with the ID of a deleted result or another item", async () => {
  const save = (tool: string, itemId: unknown, parameters: object) =>
    run(tool, {
      ...parameters,
      outputName: { serviceProperties: { name: 'Taken' }, itemProperties: { itemId } },
    })
  const buffers = { inputLayer: blocks, distances: [1] }
  const { bufferLayer } = await run('CreateBuffers', { ...buffers, outputName: 'Kept and deleted' })
  const { itemId } = bufferLayer
  await expect(save('ExtractData', itemId, { inputLayers: [blocks] })).rejects.toThrow('another item')
  await post(`${portal}/content/users/${publisher.username}/items/${itemId}/delete`, { token })
  for (const id of [itemId, [itemId]]) {
    await expect(save('ExtractData', id, { inputLayers: [blocks] })).rejects.toThrow('another item')
    await expect(save('CreateBuffers', id, buffers)).rejects.toThrow('another item')
  }
})

test('a file of points has columns for coordinates, even if the first point has none', async () => {
  const layer = points('Places', [
    [0, 0],
    [1, 1],
  ])
  const [first] = layer.featureSet.features as { geometry?: object }[]
  delete first.geometry
  const { contentID } = await run('ExtractData', { inputLayers: [layer] })
  await expect(run('ExtractData', { inputLayers: [] })).rejects.toThrow('empty list')
  expect(await (await fetch(contentID.url)).text()).toContain('LONGITUDE')
})

test('a file of records opens as UTF-8 in spreadsheets, and has readable dates', async () => {
  const requests = {
    url: `${root}/demo/server/rest/services/CitizenRequests/FeatureServer/0`,
    filter: 'OBJECTID = 5',
  }
  const { contentID } = await run('ExtractData', { inputLayers: [requests] })
  const text = Buffer.from(await (await fetch(contentID.url)).arrayBuffer()).toString()
  expect(text).toMatch(/^\uFEFFOBJECTID,.*\r\n5,/)
  expect(text).toMatch(/,José Muñoz,2025-\d\d-\d\dT[\d:.]+Z,/)
})

test('text in a file never becomes a formula, and is the same when the file is read again', async () => {
  const texts = ['=HYPERLINK("http://other.example/?"&A2)', "'=1", '+49 40 123', '-12 °C']
  const features = texts.map((KIND) => ({ geometry: { x: 0, y: 0 }, attributes: { VALUE: -1, KIND } }))
  const layer = collection('Texts', 'Point', features)
  const { contentID } = await run('ExtractData', { inputLayers: [layer] })
  const file = Buffer.from(await (await fetch(contentID.url)).arrayBuffer())
  expect(file.toString()).toMatch(/,-1,"'=HYPERLINK.*,-1,"''=1",.*,-1,\+49 40 123,.*,-1,-12 °C,/s)
  const [parsed] = readCsv('Texts.csv', file)
  expect(parsed.features.map(({ attributes }) => attributes.KIND)).toEqual(texts)
})

const internalColumnNames =
  'a amount area around band candidate center closest cmax cmin common count cover ctid difference disk distance extent feature geom group high id index inside line low max_distance meters name next part path piece point rank record reference rest segment share shift tableoid value weight whole_size within x xmax xmin y'

test.each([
  ['CreateBuffers', (layer: object) => ({ inputLayer: layer, distances: [1], ringType: 'Rings' })],
  ['CreateBuffers', (layer: object) => ({ inputLayer: layer, distances: [1], dissolveType: 'Dissolve' })],
  ['SummarizeWithin', (layer: object) => ({ sumWithinLayer: layer, summaryLayer: layer })],
  ['DissolveBoundaries', (layer: object) => ({ inputLayer: layer, dissolveFields: ['group'] })],
  [
    'DeriveNewLocations',
    (layer: object) => ({
      analysisLayer: layer,
      inputLayers: [layer],
      expressions: [{ selectingLayer: 0, spatialRel: 'intersects' }],
    }),
  ],
  ['OverlayLayers', (layer: object) => ({ inputLayer: layer, overlayLayer: layer })],
  ['OverlayLayers', (layer: object) => ({ inputLayer: layer, overlayLayer: layer, overlayType: 'Union' })],
  ['OverlayLayers', (layer: object) => ({ inputLayer: layer, overlayLayer: layer, overlayType: 'Erase' })],
  ['FindNearest', (layer: object) => ({ analysisLayer: layer, nearLayer: layer })],
  [
    'FindSimilarLocations',
    (layer: object) => ({ inputLayer: layer, searchLayer: layer, analysisFields: ['value'] }),
  ],
  ['ExtractData', (layer: object) => ({ inputLayers: [layer], extent: layer, clip: true })],
  [
    'JoinFeatures',
    (layer: object) => ({ targetLayer: layer, joinLayer: layer, spatialRelationship: 'intersects' }),
  ],
  [
    'JoinFeatures',
    (layer: object) => ({
      targetLayer: layer,
      joinLayer: reports,
      targetField: 'value',
      joinField: 'reviewdateutc',
    }),
  ],
  ['MergeLayers', (layer: object) => ({ inputLayer: layer, mergeLayer: layer })],
  ['MergeLayers', (layer: object) => ({ inputLayer: layer, mergeLayer: reports })],
])('%s works with areas, whatever the names of their fields', async (tool, parameters) => {
  const attributes = Object.fromEntries(internalColumnNames.split(' ').map((name) => [name, 1]))
  const { featureSet } = blocks
  const features = (featureSet.features as { geometry: object }[]).map(({ geometry }) => ({
    geometry,
    attributes,
  }))
  await run(tool, parameters({ featureSet: { ...featureSet, features } }))
})

test.each([
  ['InterpolatePoints', (layer: object) => ({ inputLayer: layer, field: 'value' })],
  ['CalculateDensity', (layer: object) => ({ inputLayer: layer, field: 'weight' })],
  ['FindHotSpots', (layer: object) => ({ analysisLayer: layer, analysisField: 'value' })],
  ['CreateDriveTimeAreas', (layer: object) => ({ inputLayer: layer })],
  ['FindNearest', (layer: object) => ({ analysisLayer: layer, nearLayer: layer, maxCount: 3 })],
  [
    'AggregatePoints',
    (layer: object) => ({ pointLayer: layer, polygonLayer: blocks, summaryFields: ['amount Mean'] }),
  ],
  ['SummarizeNearby', (layer: object) => ({ sumNearbyLayer: layer, summaryLayer: layer, distances: [1] })],
])('%s works with points, whatever the names of their fields', async (tool, parameters) => {
  const features = Array.from({ length: 36 }, (_, index) => ({
    geometry: { x: (index % 6) * 1000, y: Math.floor(index / 6) * 1000 },
    attributes: Object.fromEntries(internalColumnNames.split(' ').map((name) => [name, index])),
  }))
  await run(tool, parameters({ featureSet: { features, spatialReference } }))
})

test('fields keep their values, whatever their names are', async () => {
  const names = [
    'a "quoted" name',
    'Shape',
    'OBJECTID_1',
    'ü'.repeat(80),
    `${'ü'.repeat(80)}2`,
    'x\0"; DROP TABLE cities; --',
    'NAME',
    'name',
    'OBJECTID',
  ]
  const fields = names.map((name) => ({ name, alias: name, type: 'corvaneFieldTypeString' }))
  const attributes = Object.fromEntries(names.map((name, index) => [name, `value ${index}`]))
  const features = [{ geometry: { x: 0, y: 0 }, attributes }]
  const inputLayer = { layerDefinition: { fields }, featureSet: { features, spatialReference } }
  const { bufferLayer } = await run('CreateBuffers', { inputLayer, distances: [1] })
  const [row] = rowsOf(bufferLayer)
  const keys = bufferLayer.layerDefinition.fields.map(({ name }: Json) => name).slice(1, -1)
  expect(keys.map((key: string) => row[key])).toEqual(names.map((_, index) => `value ${index}`))
  // Conditions use the names of the input.
  const expressions = names.map((name, index) => ({
    where: `"${name.replaceAll('"', '""')}" = 'value ${index}'`,
  }))
  const { resultLayer } = await run('FindExistingLocations', { analysisLayer: inputLayer, expressions })
  expect(rowsOf(resultLayer)).toHaveLength(1)
  // Files also keep the names.
  const { contentID } = await run('ExtractData', { inputLayers: [inputLayer], dataFormat: 'GeoJSON' })
  const file = (await (await fetch(contentID.url)).json()) as Json
  expect(file.features[0].properties).toEqual({ ...attributes, OBJECTID_2: 1 })
})

test('statistics are of the requested field, even if another one has almost the same name', async () => {
  const attributes = { NAME: 1, name: 2, 'name ': 3.1 }
  const fields = Object.keys(attributes).map((name) => ({ name, type: 'corvaneFieldTypeSingle' }))
  const { aggregatedLayer } = await run('AggregatePoints', {
    pointLayer: { fields, features: [{ geometry: { x: 1000, y: 1000 }, attributes }], spatialReference },
    polygonLayer: blocks,
    summaryFields: Object.keys(attributes).map((name) => `${name} Max`),
  })
  expect(Object.values(rowsOf(aggregatedLayer)[0]).slice(-3)).toEqual([1, 2, 3.1])
  // Like the values that they come from, they aren't rounded.
  expect(aggregatedLayer.layerDefinition.fields.at(-1).format).toBeNull()
})

test("a value that can’t be read becomes null, and doesn't affect others", async () => {
  const typesByName = { E: 'GUID', A: 'Integer', B: 'Double', C: 'Date', D: 'String' }
  const fields = Object.entries(typesByName).map(([name, type]) => ({
    name,
    type: `corvaneFieldType${type}`,
  }))
  const records = [
    { A: 'n/a', B: '-', C: '0000-00-00', D: 'n/a', E: '{0C8DA8B4}' },
    { A: 2 ** 40, B: [{}], C: 1e18, D: 7 },
    { A: '12', B: '1.5e3', C: '2024-03-01T00:00:00Z', D: '' },
    { A: 12, B: 1500, C: 0, D: null },
  ]
  const features = records.map((attributes) => ({ geometry: { x: 0, y: 0 }, attributes }))
  const inputLayer = { layerDefinition: { fields }, featureSet: { features, spatialReference } }
  const { bufferLayer } = await run('CreateBuffers', { inputLayer, distances: [1] })
  expect(rowsOf(bufferLayer).map(({ A, B, C, D, E }: Json) => [A, B, C, D, E])).toEqual([
    [null, null, null, 'n/a', '{0C8DA8B4}'],
    [null, null, null, '7', null],
    [12, 1500, Date.UTC(2024, 2, 1), '', null],
    [12, 1500, 0, null, null],
  ])
  // A GUID doesn't name the records, even if it comes first and the result is analyzed again.
  const { bufferLayer: again } = await run('CreateBuffers', { inputLayer: bufferLayer, distances: [1] })
  expect([bufferLayer, again].map(({ layerDefinition }) => layerDefinition.displayField)).toEqual(['D', 'D'])
})

test("an invalid coordinate in a line doesn't make an analysis fail", async () => {
  const start = [0, 0]
  const features = [1e12, -Number.MAX_VALUE, 500].map((x) => ({
    geometry: { paths: [[start, [x, 0]]] },
    attributes: {},
  }))
  const lines = collection('Lines', 'Polyline', features)
  const { bufferLayer } = await run('CreateBuffers', { inputLayer: lines, distances: [1] })
  const hasBuffer = bufferLayer.featureSet.features.map(({ geometry }: Json) => !!geometry)
  expect(hasBuffer).toEqual([false, false, true])
  const { outputLayer } = await run('JoinFeatures', {
    targetLayer: lines,
    joinLayer: points('Site', [[0, 0]]),
    spatialRelationship: 'withinDistance',
    spatialRelationshipDistance: 10,
  })
  expect(rowsOf(outputLayer)).toHaveLength(3)
})

test('analyses read all records of other servers, however few come at once', async () => {
  const counts = [0, 1, 2, 3, 4].map(async (id) => {
    const url = `${root}/switch/late:1/server/rest/services/Registers/FeatureServer/${id}`
    const { bufferLayer } = await run('CreateBuffers', { inputLayer: { url }, distances: [1] })
    return rowsOf(bufferLayer).length
  })
  expect(await Promise.all(counts)).toEqual(Array(5).fill(2600))
})

test('fields keep their names, even in saved results, unless the database reserves them', async () => {
  const names = 'a;name;Value;feature;xmin;Width, m;a,name;a, name;Width, m, new;Item desc;end '.split(';')
  const attributes = {
    ...Object.fromEntries(names.map((name, index) => [name, index])),
    'Street name': 'Oak',
  }
  const features = [{ geometry: { x: 0, y: 0 }, attributes }]
  const parameters = { inputLayer: { features, spatialReference }, distances: [1] }
  const expected = JSON.parse(JSON.stringify(attributes).replace('xmin', 'XMIN'))
  const { bufferLayer } = await run('CreateBuffers', parameters)
  expect(rowsOf(bufferLayer)).toEqual([{ OBJECTID: 1, ...expected, BUFF_DIST: 1 }])
  const saving = { ...parameters, distances: [0.125], outputName: 'Names' }
  const saved = (await run('CreateBuffers', saving)).bufferLayer
  // Their values aren't rounded, either.
  const rounded = saved.layerInfo.popupInfo.fieldInfos.filter(({ format }: Json) => format)
  expect(rounded).toMatchObject([{ fieldName: 'BUFF_DIST', format: { places: 3 } }])
  const { url } = await post(`${portal}/content/items/${saved.itemId}`, { token })
  const response = await post(`${url}/0/query`, {
    token,
    where: 'a = 0',
    // Finds it in the first text field.
    text: 'oak',
    outFields: Object.keys(expected).join(),
    orderByFields: 'Item desc,Width, m, new DESC,end  DESC',
  })
  expect(response.features[0].attributes).toMatchObject(expected)
  await post(`${portal}/content/users/${publisher.username}/items/${saved.itemId}/delete`, { token })
})

test('statistics and classes of saved results include all digits of numbers with single precision', async () => {
  const values = Array(1000).fill(1000.1).concat(2000.7)
  const features = values.map((V) => ({ geometry: { x: 0, y: 0 }, attributes: { V } }))
  const fields = [{ name: 'V', type: 'corvaneFieldTypeSingle' }]
  const parameters = {
    analysisLayer: { fields, features, spatialReference },
    expressions: [{ where: 'V > 0' }],
  }
  const { itemId } = (await run('FindExistingLocations', { ...parameters, outputName: 'Single' })).resultLayer
  const { url } = await post(`${portal}/content/items/${itemId}`, { token })
  const outStatistics = [{ statisticType: 'sum', onStatisticField: 'V' }]
  const { features: rows } = await post(`${url}/0/query`, { token, outStatistics })
  expect(rows[0].attributes.sum_V).toBeCloseTo(1_002_100.7, 5)
  const classificationDef = { type: 'classBreaksDef', classificationField: 'V', breakCount: 2 }
  const { classBreakInfos } = await post(`${url}/0/generateRenderer`, { token, classificationDef })
  expect(classBreakInfos.at(-1).classMaxValue).toBe(2000.7)
  await post(`${portal}/content/users/${publisher.username}/items/${itemId}/delete`, { token })
})

test.each([
  ['text that isn’t a layer', { inputLayer: 'x' }, 'isn’t a layer'],
  ['a missing layer', { inputLayer: { url: `${world}/77` } }, 'There is no layer 77'],
  [
    'a server that returns a web page',
    { inputLayer: { url: `${root}/switch/html/server/rest/services/World/MapServer/2` } },
    'an unexpected response',
  ],
  [
    'an old server that doesn’t return all records',
    { inputLayer: { url: `${root}/switch/late:1/server/rest/services/Registers/FeatureServer/5` } },
    'more records than',
  ],
  ['a layer without records', { inputLayer: { url: `${world}/0`, filter: '1=0' } }, 'has no records'],
  ['a negative distance', { inputLayer: blocks, distances: [-1] }, 'greater than 0'],
])('%s is refused with the reason', async (_, parameters, reason) => {
  await expect(run('CreateBuffers', { distances: [1], ...parameters })).rejects.toThrow(reason)
})
