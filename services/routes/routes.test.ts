import { expect, inject, test } from 'vitest'
import { toDegrees } from '../database/town'

const services = inject('services')
const root = '/server/rest/services'
const layer = `${root}/Transportation/Route/NAServer/Route_World`

// biome-ignore lint/suspicious/noExplicitAny: responses of several kinds
async function post(path: string, parameters: Record<string, string | object> = {}): Promise<any> {
  const texts = Object.entries(parameters).map(([name, value]): [string, string] => [
    name,
    typeof value === 'string' ? value : JSON.stringify(value),
  ])
  const body = new URLSearchParams([['f', 'json'], ...texts])
  return (await fetch(services + path, { method: 'POST', body })).json()
}

/** A block is 120 meters long. The center of the town is where Q Street crosses 21st Street. */
const block = 120
const pointAt = (column: number, row: number) => {
  const [x, y] = toDegrees(column * block, row * block)
  return { x, y }
}

type Stop = [column: number, row: number, attributes?: object]
const stopsAt = (stops: Stop[]) => ({
  type: 'features',
  features: stops.map(([column, row, attributes], index) => ({
    geometry: pointAt(column, row),
    attributes: { Name: 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'[index], ...attributes },
  })),
})

async function solve(stops: Stop[], options: Record<string, string | object> = {}) {
  const defaults = { directionsLengthUnits: 'corvaneNAUMeters', returnStops: 'true', outSR: '4326' }
  const response = await post(`${layer}/solve`, { ...defaults, stops: stopsAt(stops), ...options })
  if (response.error) return response
  const [{ summary, features }] = response.directions
  // biome-ignore lint/suspicious/noExplicitAny: responses of several kinds
  const texts: string[] = features.map(({ attributes }: any) => attributes.text)
  return { ...response, summary, texts }
}

const walking = { travelMode: 'walking-time' }

test('directions go street by street, from the first stop through the others to the last', async () => {
  // Halfway along a block, north of the street.
  const { texts, summary, directions, routes } = await solve(
    [
      [0.5, 1.1],
      [4, 3.5],
      [6, 3.7],
    ],
    walking,
  )
  expect(texts).toEqual([
    'Start at A',
    'Go east on R Street',
    'Turn left on 25th Street',
    'Arrive at B',
    'Depart B',
    'Go north on 25th Street',
    'Turn right on U Street',
    'Turn right on 27th Street',
    'Finish at C',
  ])
  expect(summary.totalLength).toBeCloseTo((3.5 + 2.5 + 0.5 + 2 + 0.3) * block, 0)
  expect(summary.totalTime).toBeCloseTo(summary.totalLength / (5000 / 60), 6)
  const [{ attributes, geometry }] = routes.features
  expect(attributes).toMatchObject({ Name: 'A - C', Total_WalkTime: summary.totalTime, StopCount: 3 })
  expect(attributes.Total_Kilometers * 1000).toBeCloseTo(summary.totalLength, 6)
  expect(geometry.paths[0]).toHaveLength(6)
  expect(directions[0].features[1].strings).toEqual([
    { string: 'R Street', stringType: 'corvaneDSTStreetName' },
  ])
})

test.each([
  ['de-AT', ['Start bei A', 'Auf Q Street nach Osten', 'Ziel: B']],
  ['ja', ['出発地: A', '東へ進む: Q Street', '目的地: B']],
  ['pt-BR', ['Início em A', 'Siga para o leste em Q Street', 'Fim em B']],
  ['tlh', ['Start at A', 'Go east on Q Street', 'Finish at B']],
])('directions are in the requested language: %s', async (directionsLanguage, expected) => {
  const stops: Stop[] = [
    [2, 0],
    [3, 0],
  ]
  expect((await solve(stops, { ...walking, directionsLanguage })).texts).toEqual(expected)
})

test('directions include the turn that follows a stop at an intersection', async () => {
  const { texts } = await solve(
    [
      [0.5, 1],
      [4, 1, { CurbApproach: 3 }],
      [4, 3.5],
    ],
    walking,
  )
  expect(texts.slice(1)).toEqual([
    'Go east on R Street',
    'Arrive at B',
    'Depart B',
    'Turn left on 25th Street',
    'Finish at C',
  ])
})

test("cars follow one-way streets, and pedestrians don't have to", async () => {
  // Traffic on Q Street goes west.
  const stops: Stop[] = [
    [1, 0],
    [4, 0],
  ]
  const [driven, walked, back] = await Promise.all([
    solve(stops),
    solve(stops, walking),
    solve(stops.toReversed()),
  ])
  expect(walked.texts).toEqual(['Start at A', 'Go east on Q Street', 'Finish at B'])
  expect(back.texts).toEqual(['Start at A', 'Go west on Q Street', 'Finish at B'])
  expect(driven.texts.join()).not.toContain('Q Street')
  expect(driven.summary.totalLength).toBeCloseTo(5 * block, 0)
  const withoutRestrictions = await solve(stops, { restrictionAttributeNames: '' })
  expect(withoutRestrictions.texts).toEqual(walked.texts)
})

test("the fastest route prefers fast streets, and the shortest one doesn't", async () => {
  // M Street is a local street, and N Street next to it is an arterial.
  const stops: Stop[] = [
    [-15, -4],
    [15, -4],
  ]
  const [fastest, shortest] = await Promise.all([
    solve(stops),
    solve(stops, { travelMode: 'driving-distance' }),
  ])
  expect(fastest.texts.join()).toContain('N Street')
  expect(shortest.texts).toEqual(['Start at A', 'Go east on M Street', 'Finish at B'])
  expect(fastest.summary.totalTime).toBeLessThan(shortest.summary.totalTime)
  expect(fastest.summary.totalLength).toBeGreaterThan(shortest.summary.totalLength)
  // 5:30 p.m. on a Wednesday, local time.
  const rushHour = await solve(stops, {
    startTime: String(Date.UTC(2026, 5, 17, 22, 30)),
    startTimeIsUTC: 'true',
  })
  const early = await solve(stops, { startTime: String(Date.UTC(2026, 5, 17, 3)) })
  expect(rushHour.summary.totalTime).toBeGreaterThan(fastest.summary.totalTime * 1.2)
  expect(early.summary.totalTime).toBe(fastest.summary.totalTime)
})

test("a vehicle makes a U-turn at a stop only if that's allowed", async () => {
  const stops = (CurbApproach: number): Stop[] => [
    [0.2, 1],
    [2.5, 1, { CurbApproach }],
    [0.4, 1],
  ]
  const [allowed, withoutUTurn, right, left] = await Promise.all(
    [0, 3, 1, 2].map((curb) => solve(stops(curb))),
  )
  expect(allowed.texts.slice(-3)).toEqual(['Depart B', 'Go west on R Street', 'Finish at C'])
  expect(withoutUTurn.summary.totalLength).toBeGreaterThan(allowed.summary.totalLength)
  // The stop is on the street itself, so either side is fine.
  for (const { summary } of [right, left]) expect(summary.totalLength).toBe(withoutUTurn.summary.totalLength)
  const nextToStreet = await solve([
    [0, 1],
    [2.5, 1.2, { CurbApproach: 1 }],
  ])
  expect(nextToStreet.texts.slice(-2)).toEqual([
    expect.stringMatching(/^Turn .* R Street$/),
    'Finish at B, on the right',
  ])
})

test('barriers close the streets that they touch', async () => {
  const stops: Stop[] = [
    [0.5, 1],
    [3.5, 1],
  ]
  const corners = (...points: [number, number][]) => points.map((point) => Object.values(pointAt(...point)))
  const feature = (geometry: object) => ({ features: [{ geometry }] })
  const square = corners([1.5, 0.5], [1.5, 1.5], [2.5, 1.5], [2.5, 0.5])
  const variants: Record<string, object>[] = [
    {},
    { barriers: feature(pointAt(2.3, 1)) },
    // At an intersection.
    { barriers: feature(pointAt(2, 1)) },
    { polylineBarriers: feature({ paths: [corners([1.5, 0.5], [1.5, 2.5])] }) },
    { polygonBarriers: feature({ rings: [square] }) },
  ]
  const lengths = await Promise.all(
    variants.map(
      async (barriers) => (await solve(stops, { ...walking, ...barriers })).summary.totalLength / block,
    ),
  )
  expect(lengths.map(Math.round)).toEqual([3, 5, 5, 5, 5])
  // A stop inside is moved to the nearest open street, unless the request doesn't allow that.
  const polygonBarriers = feature({ rings: [square] })
  const inside: Stop[] = [
    [0, 1],
    [1.7, 1],
  ]
  expect((await solve(inside, { polygonBarriers })).stops.features[1].attributes.Status).toBe(0)
  const fixed = { ...stopsAt(inside), doNotLocateOnRestrictedElements: false }
  expect((await solve([], { stops: fixed, polygonBarriers })).error).toMatchObject({
    code: 400,
    details: [expect.stringContaining('"B" can’t be reached'), expect.any(String)],
  })
  const island = [
    corners([-1, -1], [-1, 3], [5, 3], [5, -1]),
    corners([0.2, 0.8], [0.2, 1.2], [0.8, 1.2], [0.8, 0.8]),
  ]
  const disconnected = await solve(
    [
      [0.5, 1],
      [9, 1],
    ],
    { polygonBarriers: feature({ rings: island }) },
  )
  expect(disconnected.error.details).toEqual(['There is no route from "A" to "B".'])
})

test("stops are put into the best order, and those that aren't on a street keep their positions", async () => {
  const stops: Stop[] = [
    [0, 0],
    [9, 1],
    [100, 100],
    [3, 1],
    [6, 1],
    [12, 0],
  ]
  const namesOf = async (options: object) => {
    const { stops: set } = await solve(stops, { ...walking, ...options })
    // biome-ignore lint/suspicious/noExplicitAny: responses of several kinds
    return set.features.map(({ attributes }: any, index: number) => {
      expect(attributes.Sequence).toBe(index + 1)
      return attributes.Name + attributes.Status
    })
  }
  expect(await namesOf({})).toEqual(['A0', 'B0', 'C1', 'D0', 'E0', 'F0'])
  expect(await namesOf({ findBestSequence: 'true' })).toEqual(['A0', 'D0', 'C1', 'E0', 'B0', 'F0'])
  const withoutFirst = { findBestSequence: 'true', preserveFirstStop: 'false' }
  expect((await namesOf(withoutFirst)).at(-1)).toBe('F0')
})

test("a stop that isn't on a street causes a warning, or an error if the request says so", async () => {
  const stops: Stop[] = [
    [0, 0],
    [100, 100],
    [2, 2],
  ]
  const { messages, stops: set, texts } = await solve(stops)
  expect(messages).toEqual([{ type: 50, description: 'The stop "B" isn’t on any street.' }])
  // Clients compare this with what they sent.
  expect(set.features[1].geometry).toEqual(pointAt(100, 100))
  expect(texts.at(-1)).toBe('Finish at C')
  const { error } = await solve(stops, { ignoreInvalidLocations: 'false' })
  expect(error).toMatchObject({ code: 400, details: [messages[0].description, expect.any(String)] })
})

test('the request determines what the response contains', async () => {
  const stops: Stop[] = [
    [0, 1],
    [2, 3],
  ]
  const getRouteGeometry = async (outputLines: string) =>
    (await solve(stops, { outputLines })).routes.features[0].geometry
  expect(await getRouteGeometry('corvaneNAOutputLineNone')).toBeUndefined()
  expect((await getRouteGeometry('corvaneNAOutputLineStraight')).paths[0]).toHaveLength(2)
  const measured = await getRouteGeometry('corvaneNAOutputLineTrueShapeWithMeasure')
  expect(measured.hasM).toBe(true)
  expect(measured.paths[0][0][2]).toBe(0)
  const minimal = await post(`${layer}/solve`, {
    stops: stopsAt(stops),
    returnDirections: 'false',
    accumulateAttributeNames: '',
  })
  expect(Object.keys(minimal)).toEqual(['routes', 'messages', 'checksum'])
  expect(
    Object.keys(minimal.routes.features[0].attributes).filter((name) => name.startsWith('Total_')),
  ).toEqual(['Total_TravelTime'])
  const summary = await solve(stops, { directionsOutputType: 'corvaneDOTSummaryOnly', outSR: '32614' })
  expect(summary.texts).toEqual([])
  expect(summary.summary.envelope.spatialReference).toEqual({ wkid: 32614 })
  expect(summary.summary.envelope.xmax - summary.summary.envelope.xmin).toBeCloseTo(2 * block, -1)
})

const twoStops = stopsAt([
  [0, 0],
  [1, 1],
])
const withBarrier = (geometry: unknown) => ({ stops: twoStops, barriers: { features: [{ geometry }] } })
test.each<[string, Record<string, string | object>]>([
  ['no stops', {}],
  ['stops as incomplete JSON', { stops: '{"features":' }],
  ['a stop that is null', { stops: { features: [null] } }],
  ['stops at another URL', { stops: { type: 'features', url: 'http://localhost/' } }],
  ['one stop', { stops: stopsAt([[0, 0]]) }],
  ['too many stops', { stops: stopsAt(Array(51).fill([0, 0])) }],
  [
    'stops outside the world',
    { stops: { features: [{ geometry: { x: 1e9, y: 1e9, spatialReference: { wkid: 32614 } } }] } },
  ],
  ['an unknown mode', { stops: twoStops, travelMode: 'flying' }],
  [
    'a travel mode without a valid cost',
    { stops: twoStops, travelMode: { impedanceAttributeName: 'constructor' } },
  ],
  ['an unknown attribute', { stops: twoStops, accumulateAttributeNames: 'Beauty' }],
  ['an unknown unit', { stops: twoStops, directionsLengthUnits: 'corvaneNAUParsecs' }],
  ['an unknown rule for U-turns', { stops: twoStops, restrictUTurns: 'toString' }],
  ['an invalid start time', { stops: twoStops, startTime: '1e300' }],
  ['an unknown coordinate system', { stops: twoStops, outSR: 'x' }],
  ['a barrier without a geometry', withBarrier(null)],
  ['a barrier with an invalid geometry', withBarrier({ rings: 5 })],
  ['text as a barrier', withBarrier('here')],
  ['an extent as a barrier', withBarrier({ xmin: 0, ymin: 0, xmax: 1, ymax: 1 })],
  ['a barrier with too many vertices', withBarrier({ paths: [Array(10_001).fill([0, 0])] })],
])('%s: the request is refused', async (_, parameters) => {
  const { error } = await post(`${layer}/solve`, parameters)
  expect(error).toEqual({ code: 400, message: expect.any(String), details: expect.any(Array) })
})

test('the portal lists the service, which describes itself as JSON and on web pages', async () => {
  const { helperServices } = await post('/portal/sharing/rest/portals/self')
  expect(helperServices.route.url).toBe(services + layer)
  const [description, modes, network] = await Promise.all([
    post(layer),
    post(`${layer}/retrieveTravelModes`),
    post(layer.replace('/Route_World', '')),
  ])
  expect(network.routeLayers).toEqual(['Route_World'])
  expect(description).toMatchObject({ layerType: 'corvaneNAServerRouteLayer', ...modes })
  const utilities = await post(
    `${helperServices.routingUtilities.url.replace(services, '')}/GetTravelModes/execute`,
    { serviceName: 'Route' },
  )
  const [{ value }, defaultMode] = utilities.results
  expect(defaultMode).toMatchObject({ paramName: 'defaultTravelMode', value: modes.defaultTravelMode })
  // biome-ignore lint/suspicious/noExplicitAny: responses of several kinds
  expect(value.features.map(({ attributes }: any) => JSON.parse(attributes.TravelMode))).toEqual(
    modes.supportedTravelModes,
  )
  const { supportedTravelModes: german } = await post(`${layer}/retrieveTravelModes`, { locale: 'de' })
  expect(german[0]).toEqual({ ...modes.supportedTravelModes[0], name: 'Fahrzeit' })
  const { services: listed } = await post(`${root}/Transportation`)
  expect(listed).toContainEqual({ name: 'Transportation/Route', type: 'NAServer' })
  for (const path of [layer, layer.replace('/Route_World', ''), `${root}/Utilities/Routing/GPServer`]) {
    const page = await fetch(services + path, { headers: { accept: 'text/html' } })
    expect(page.headers.get('content-type')).toContain('text/html')
    expect(await page.text()).toContain('sample town')
  }
})
