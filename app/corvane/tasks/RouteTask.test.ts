/*
 * Tests solving routes and reading the service's description. Some tests send requests to the
 * services whose address the test setup provides, so they depend on its street data and its
 * simulated faults. Others replace `fetch` with prepared responses to control the exact JSON.
 * `recordRequests` serves both kinds and lets a test check which URLs were requested, in which
 * order and with what content.
 */
import { afterEach, expect, inject, it, vi } from 'vitest'
import Point from '../geometry/Point'
import Polyline from '../geometry/Polyline'
import Graphic from '../graphic'
import { setRequestPreCallback } from '../request'
import SpatialReference from '../SpatialReference'
import FeatureSet from './FeatureSet'
import RouteParameters from './RouteParameters'
import RouteTask from './RouteTask'

const server = `${inject('services')}/server/rest/services`
const layer = `${server}/Transportation/Route/NAServer/Route_World`
const utilities = `${server}/Utilities/Routing/GPServer`
/**
 * The second point is about 0.05 degrees east of the first, which leaves room for a barrier
 * between them.
 */
const [west, east] = [new Point(-96.7266, 40.8028), new Point(-96.68, 40.81)]

// The request callback and the replaced `fetch` are global, so without this step they would affect
// the tests that follow.
afterEach(() => {
  setRequestPreCallback(null)
  vi.restoreAllMocks()
})

/**
 * Stops are named by their position from 0, and the service repeats these names in routes,
 * directions and messages. The tests look for "Place 0" and "Place 1" there.
 */
function createParameters(...points: Point[]): RouteParameters {
  const parameters = new RouteParameters()
  const stops = new FeatureSet()
  stops.features = points.map((point, index) => new Graphic(point, null, { Name: `Place ${index}` }))
  return Object.assign(parameters, {
    stops,
    returnDirections: true,
    returnStops: true,
    directionsLengthUnits: 'corvaneKilometers',
    outSpatialReference: new SpatialReference(102100),
  })
}

/** Records all requests. With `respond`, they get its responses and don't leave the page. */
function recordRequests(respond?: (url: string) => object) {
  // This array is returned right away and filled as requests are made, so a test can read it after
  // its calls.
  const requests: { url: string; content: Record<string, unknown> }[] = []
  setRequestPreCallback((options) => {
    // Copies the content, so that later changes to the options don't alter what was recorded.
    requests.push({ url: options.url, content: { ...options.content } })
    return options
  })
  if (respond)
    vi.spyOn(window, 'fetch').mockImplementation(async (input) => Response.json(respond(String(input))))
  return requests
}

it('returns a route with a promise, a callback, and an event', async () => {
  // The query of the URL isn't lost: it is expected below as the parameter `x` in the content of
  // the request.
  const task = new RouteTask(`${layer}?x=1`)
  const [event, callback] = [vi.fn(), vi.fn()]
  task.on('solve-complete', event)
  const requests = recordRequests()
  // A map that repeats the world can return points on any copy of it.
  const result = await task.solve(createParameters(west, new Point(east.x + 360, east.y)), callback)
  expect(callback).toHaveBeenCalledWith(result)
  expect(event).toHaveBeenCalledWith({ result })
  const [{ directions, route, stops, routeName }] = result.routeResults as [(typeof result.routeResults)[0]]
  expect(routeName).toBe('Place 0 - Place 1')
  expect(stops!.map(({ attributes }) => attributes['Name'])).toEqual(['Place 0', 'Place 1'])
  // The merged directions and the route's line have to start at the same western edge. The
  // precision of 1 allows a difference of less than 0.05 units.
  expect(directions!.mergedGeometry.getExtent()!.xmin).toBeCloseTo(route!.geometry!.getExtent()!.xmin, 1)
  expect(directions!.totalLength).toBeCloseTo(route!.attributes['Total_Kilometers'] as number, 6)
  expect(directions!.features[0]!.attributes['text']).toBe('Start at Place 0')
  expect(result).toMatchObject({ barriers: [], polygonBarriers: [], polylineBarriers: [], messages: [] })

  // Solves again with the same task, because the checksum of the first response is kept there. The
  // first request must have none, and the second must send a string.
  await task.solve(createParameters(west, east))
  expect(requests[0]).toMatchObject({ url: `${layer}/solve`, content: { x: '1', f: 'json', outSR: 102100 } })
  expect(requests.map(({ content }) => content['checksum'])).toEqual([undefined, expect.any(String)])
})

it("avoids barriers, and reports stops that aren't on a street", async () => {
  const task = new RouteTask(layer)
  // The stop in the middle, at 0, 0, is far from any street, so the service should skip it and
  // still connect the other two.
  const parameters = createParameters(west, new Point(0, 0), east)
  const barriers = new FeatureSet()
  const path = [
    [-96.7, 40.7],
    [-96.7, 40.82],
  ]
  // A line from south to north at -96.7, between the stops at -96.7266 and -96.68. The direct way
  // crosses it, so the route has to go around.
  barriers.features = [new Graphic(new Polyline({ paths: [path] }))]
  const direct = await task.solve(parameters)
  // Changes the same parameters object, which is possible because the direct route has already
  // been solved.
  const detour = await task.solve(
    Object.assign(parameters, { polylineBarriers: barriers, returnPolylineBarriers: true }),
  )
  const lengthOf = ({ routeResults }: typeof direct) => routeResults[0]!.directions!.totalLength!
  expect(lengthOf(detour)).toBeGreaterThan(lengthOf(direct))
  expect(detour.polylineBarriers).toHaveLength(1)
  expect(direct.messages).toMatchObject([{ type: 50, description: expect.stringContaining('Place 1') }])
  // The stop that wasn't located keeps its place in the list, and its status is 1 instead of 0.
  expect(direct.routeResults[0]!.stops!.map(({ attributes }) => attributes['Status'])).toEqual([0, 1, 0])
})

it('reports failures with a promise, a callback, and an event', async () => {
  const nowhere = createParameters(new Point(0, 0), new Point(1, 1))
  // The first case is an error that the service itself reports for stops without a street. The
  // others put a fault into the path, and their empty object accepts whatever error results.
  const cases: [string, object][] = [
    [layer, { code: 400, details: expect.arrayContaining([expect.stringContaining('Place 0')]) }],
    ...['error:500', 'html', 'status:503'].map((fault): [string, object] => [
      ...([layer.replace('/server/', `/switch/${fault}/server/`), {}] as const),
    ]),
  ]
  for (const [url, error] of cases) {
    const task = new RouteTask(url)
    const [event, errback] = [vi.fn(), vi.fn()]
    task.on('error', event)
    await expect(task.solve(nowhere, null, errback)).rejects.toMatchObject(error)
    // Exactly one call each, so a failure must not be reported twice.
    expect([event.mock.calls.length, errback.mock.calls.length]).toEqual([1, 1])
  }
})

/**
 * The part of a stop that matters for grouping: its route and its position, counted from 1.
 */
const stop = (RouteName: string | null, Sequence: number) => ({ attributes: { RouteName, Sequence } })
// A row has a title, the response, and the expected groups in order. A group is the route's name
// followed by the parts it has, so a missing or additional part makes the row fail.
it.each<[string, object, [name: string | null, ...has: string[]][]]>([
  [
    'stops without a route name belong to the only route',
    { directions: [{ routeName: 'A' }], stops: { features: [stop(null, 3), stop('', 1), stop(null, 2)] } },
    [['A', 'directions', '3 stops']],
  ],
  [
    'stops of several routes',
    { stops: { features: [stop('A', 1), stop('B', 1), stop(null, 1)] } },
    [
      ['A', '1 stops'],
      ['B', '1 stops'],
      [null, '1 stops'],
    ],
  ],
  [
    'directions of one route and the line of another',
    {
      directions: [{ routeName: 'A' }],
      routes: { features: [{ attributes: { Name: 'B' } }] },
      stops: { features: [stop('A', 1), stop('A', 2)] },
    },
    [
      ['A', 'directions', '2 stops'],
      ['B', 'route'],
    ],
  ],
  ['only stops', { stops: { features: [stop(null, 1)] } }, [[null, '1 stops']]],
])('groups the parts of a response by route: %s', async (_, response, expected) => {
  // The stops in the parameters don't matter here, as the prepared response is returned for any
  // request.
  recordRequests(() => response)
  const result = await new RouteTask(layer).solve(createParameters(west, east))
  // A response without messages leaves the property undefined, unlike barriers, which become empty
  // lists.
  expect(result.messages).toBeUndefined()
  const groups = result.routeResults.map(({ routeName, directions, route, stops }) => [
    routeName,
    ...(directions ? ['directions'] : []),
    ...(route ? ['route'] : []),
    ...(stops ? [`${stops.filter(Boolean).length} stops`] : []),
  ])
  expect(groups).toEqual(expected)
})

it('reads the service’s description with its travel modes', async () => {
  const requests = recordRequests()
  // The slash at the end is kept for the description but must not be doubled in the URL of the
  // travel modes.
  const task = new RouteTask(`${layer}/`)
  const description = await task.getServiceDescription()
  expect(description.networkDataset!.networkAttributes.map(({ name }) => name)).toContain('TravelTime')
  expect(description.supportedTravelModes.find(({ id }) => id === description.defaultTravelMode)!.type).toBe(
    'AUTOMOBILE',
  )
  // With the URL of a utility service, the travel modes come from there instead of the route
  // service, and both sources have to agree.
  const { supportedTravelModes, defaultTravelMode } = await task.getServiceDescription(utilities)
  expect({ supportedTravelModes, defaultTravelMode }).toEqual({
    supportedTravelModes: description.supportedTravelModes,
    defaultTravelMode: description.defaultTravelMode,
  })
  // With `true`, the description is requested without travel modes, which is why the list below
  // ends with a single request.
  await task.getServiceDescription(utilities, true)
  expect(requests.map(({ url }) => url)).toEqual([
    ...[`${layer}/`, `${layer}/retrieveTravelModes`],
    ...[`${layer}/`, `${utilities}/GetTravelModes/execute`, `${layer}/`],
  ])
  // The fourth request is the one for the utility's travel modes. It names the service by the path
  // of the layer, "Route".
  expect(requests[3]!.content).toEqual({ f: 'json', locale: expect.any(String), serviceName: 'Route' })
})

it('reads travel modes from the portal of an older server', async () => {
  // The keys are the last parts of the requested paths, without the query, so "info" answers
  // `/rest/info`.
  const responses: Record<string, object> = {
    Route: { currentVersion: 10.31, supportedTravelModes: [{ name: 'Own', itemId: 'own' }] },
    info: { owningSystemUrl: 'https://portal.example/' },
    self: { helperServices: { routingUtilities: { url: 'https://tools.example/GPServer/GetTravelModes' } } },
    execute: { results: [] },
  }
  const requests = recordRequests((url) => responses[url.split('?')[0]!.split('/').at(-1)!]!)
  const task = new RouteTask('https://a.example/rest/services/NAServer/Route')
  // The portal's empty result wins over the mode "Own" in the service's description.
  expect(await task.getServiceDescription()).toMatchObject({
    supportedTravelModes: [],
    defaultTravelMode: null,
  })
  // Each URL after the first two comes from the response before it: the server's info gives the
  // portal, and the portal gives the tool.
  expect(requests.map(({ url }) => url)).toEqual([
    'https://a.example/rest/services/NAServer/Route',
    'https://a.example/rest/info',
    'https://portal.example/sharing/rest/portals/self',
    'https://tools.example/GPServer/GetTravelModes/execute',
  ])
  // Without an owning portal, the modes in the description are used, and their `itemId` becomes
  // `id`.
  responses['info'] = {}
  expect(await task.getServiceDescription()).toMatchObject({
    supportedTravelModes: [{ name: 'Own', id: 'own' }],
  })
  await expect(new RouteTask('').getServiceDescription()).rejects.toThrow('NA Task has no URL specified.')
})
