import { handles } from 'toolkit/Handle'
import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import config from '../config'
import Point from '../geometry/Point'
import type Polyline from '../geometry/Polyline'
import Graphic from '../graphic'
import CorvaneMap from '../map'
import takeClicks from '../map/takeClicks'
import type { RouteSolveResult } from '../tasks/RouteTask'
import units from '../units'
import Directions, { type DirectionsOptions, type DirectionsStop } from './Directions'

const services = inject('services')
const routePath = '/server/rest/services/Transportation/Route/NAServer/Route_World'
const addresses = ['122 O Street, Lincoln', '2600 Q Street, Lincoln', '1700 G Street, Lincoln']
/** Longitude and latitude in the sample town. */
const locations = [
  [-96.71, 40.815],
  [-96.69, 40.81],
  [-96.7, 40.805],
].map(([x, y]) => new Graphic(new Point(x!, y!, 4326)))

let map: CorvaneMap
let directions: Directions
let results: (RouteSolveResult | Error)[]

beforeEach(async () => {
  config.defaults.geocodeService = `${services}/server/rest/services/World/GeocodeServer`
  config.defaults.routeService = services + routePath
  const container = document.createElement('div')
  container.style.cssText = 'width: 700px; height: 500px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [-96.7026, 40.8136], scale: 20_000 })
  map.loadNow()
  await vi.waitUntil(() => map.loaded)
})
afterEach(() => {
  directions.destroy()
  map.destroy()
  map.container.remove()
})

async function openDirections(
  options: Partial<DirectionsOptions> = {},
  waitsUntilLoaded = true,
): Promise<Directions> {
  const container = document.createElement('div')
  container.style.width = '328px'
  document.body.prepend(container)
  directions = new Directions({ map, ...options }, container)
  results = []
  directions.on('directions-finish', ({ result }) => results.push(result))
  directions.startup()
  if (waitsUntilLoaded) await vi.waitUntil(() => directions.loaded)
  return directions
}

const names = () => directions.stops.map(({ name }) => name)
const inputs = () => [...directions.domNode.querySelectorAll<HTMLInputElement>('.corvaneStop .searchInput')]
const rows = () => [...directions.domNode.querySelectorAll<HTMLElement>('.corvaneRoute')]
const button = (className: string) => directions.domNode.querySelector<HTMLElement>(`.${className}`)!
const getErrorText = () => directions._errorNode.textContent
/** Checks that input boxes, markers, and labels all match the stops. */
function expectConsistency(): void {
  const { stops, geocoders, stopGraphics, textGraphics } = directions
  expect(geocoders.map(({ value }) => value)).toEqual(stops.map(({ name }) => name))
  expect(inputs().map(({ value }) => value)).toEqual(stops.map(({ name }) => name))
  const getGeometries = (graphics: (Graphic | undefined)[]) =>
    stops.map((_, i) => graphics[i]?.geometry ?? null)
  const expected = stops.map(({ feature }) => feature?.geometry ?? null)
  expect(getGeometries(stopGraphics)).toEqual(expected)
  expect(getGeometries(textGraphics)).toEqual(expected)
}

async function drag(
  from: Point,
  dx: number,
  dy: number,
  beforeRelease = async () => {},
  { pointerType = 'mouse', offsetX = 0 } = {},
): Promise<void> {
  const surface = map.root.firstElementChild!
  const box = surface.getBoundingClientRect()
  const { x, y } = map.toScreen(from, true)
  const send = (type: string, fraction: number) =>
    surface.dispatchEvent(
      new PointerEvent(type, {
        pointerId: 1,
        pointerType,
        isPrimary: true,
        bubbles: true,
        cancelable: true,
        button: 0,
        buttons: type === 'pointerdown' || fraction ? 1 : 0,
        clientX: box.left + x + offsetX + dx * fraction,
        clientY: box.top + y + dy * fraction,
      }),
    )
  vi.spyOn(surface, 'setPointerCapture').mockReturnValue()
  // A mouse moves before the press. A finger can't.
  send('pointerenter', 0)
  if (pointerType === 'mouse') send('pointermove', 0)
  send('pointerdown', 0)
  for (const fraction of [0.25, 0.5, 0.75, 1]) send('pointermove', fraction)
  await beforeRelease()
  send('pointerup', 1)
  send('pointerleave', 1)
}

it('shows the route between two typed addresses on the map and in words, and updates it when their order changes', async () => {
  await openDirections()
  await userEvent.fill(inputs()[0]!, addresses[0]!)
  await userEvent.fill(inputs()[1]!, addresses[1]!)
  await userEvent.click(button('corvaneStopsGetDirections'))
  await vi.waitUntil(() => rows().length)
  const [result] = results as RouteSolveResult[]
  expect(result!.routeResults[0]!.route!.geometry!.type).toBe('polyline')
  expect(rows()[0]!.textContent).toContain('122 O Street')
  expect(rows().at(-1)!.textContent).toContain('2600 Q Street')
  expect(directions.directions!.routeName).toMatch(/^122 O Street.* — 2600 Q Street/)
  expect(directions.domNode.textContent).not.toMatch(/_1\d\d\d/)
  expect(directions.displayedRouteGraphics.length).toBeGreaterThan(2)
  expectConsistency()

  const before = names()
  await userEvent.click(button('corvaneStopsReverse'))
  await vi.waitUntil(() => results.length === 2)
  expect(names()).toEqual(before.toReversed())
  expect(rows()[0]!.textContent).toContain('2600 Q Street')
  expectConsistency()

  // Move a stop with the keyboard instead of dragging it.
  button('corvaneStopDnDHandle').querySelector('button')!.focus()
  await userEvent.keyboard('{ArrowDown}')
  await vi.waitUntil(() => results.length === 3)
  expect(names()).toEqual(before)

  await userEvent.fill(inputs()[1]!, '')
  expect([rows().length, directions.stopGraphics.length, directions.directions]).toEqual([0, 1, null])
  expectConsistency()
})

it('input boxes, markers, and labels match the stops after every change', async () => {
  await openDirections()
  await directions.addStops(locations)
  expect(names()).toHaveLength(3)
  expectConsistency()
  await directions.removeStop(1)
  expect(names()).toHaveLength(2)
  expectConsistency()
  await directions.removeStop()
  expect(names()[1]).toBe('')
  expectConsistency()
  await directions.updateStops([addresses[0]!, locations[1], { name: 'Here', feature: locations[2]! }])
  await directions.getDirections()
  expect(names()[2]).toBe('Here')
  expectConsistency()
  const [first] = directions.stops
  await directions.updateStop(locations[0]!, 0, true)
  expect(directions.stops[0]!.feature!.geometry).not.toEqual(first!.feature!.geometry)
  expectConsistency()
  // Of two changes at once, the last one counts.
  const { geometry } = directions.stops[0]!.feature!
  await Promise.all([directions.updateStop(locations[1]!, 0), directions.updateStop(locations[0]!, 0)])
  expect(directions.stops[0]!.feature!.geometry).toEqual(geometry)
  directions.maxStops = 3
  await expect(directions.addStop(locations[0]!)).rejects.toThrow('No more stops')
  await expect(directions.updateStop(locations[0]!, 7)).rejects.toThrow('could not be changed')
  const waypoint = new Graphic(locations[0]!.geometry, null, { isWaypoint: true })
  await expect(directions.updateStop(waypoint, 0)).rejects.toThrow('between two stops')
  expect(directions.errors).toHaveLength(3)
  expect(names()).toHaveLength(3)
})

it("adds the addresses that it finds in their order, and names those that it doesn't find", async () => {
  await openDirections()
  const values = [addresses[0]!, 'Zzyzxqq 99999', addresses[1]!, addresses[2]!]
  expect(await directions.addStops(values)).toBe(values)
  expect(names().map((name) => name.slice(0, 4))).toEqual(['122 ', '2600', '1700'])
  expect(getErrorText()).toContain('“Zzyzxqq 99999” could not be found.')
  expect(rows().length).toBeGreaterThan(5)
  // The service returns the best order, and the list adopts it.
  await directions.addStop(locations[0]!)
  await userEvent.click(button('corvaneStopsOptionsButton'))
  await userEvent.click(button('corvaneFindOptimalOrderOption'))
  await vi.waitUntil(() => !directions._solveInProgress && results.length === 3)
  expect(directions.stops[0]!.name).toMatch(/^122 /)
  expectConsistency()
})

it('clicks on the map add stops, in one control at a time', async () => {
  await openDirections({ mapClickActive: true })
  const onActiveChange = vi.fn()
  directions.on('map-click-active', onActiveChange)
  const click = (x: number, y: number) =>
    map.onClick({ mapPoint: map.toMap({ x, y }), screenPoint: { x, y }, pointerType: 'mouse' } as never)
  click(150, 150)
  await vi.waitUntil(() => names()[0])
  click(500, 350)
  await vi.waitUntil(() => results.length)
  const { x, y } = directions.stops[1]!.feature!.geometry as Point
  const clicked = map.toMap({ x: 500, y: 350 })
  expect([x, y]).toEqual([clicked.x, clicked.y])
  expectConsistency()

  const other = new Directions(
    { map, mapClickActive: true },
    document.body.appendChild(document.createElement('div')),
  )
  expect([directions.mapClickActive, map.activeDirectionsWidget]).toEqual([false, other])
  expect(onActiveChange).toHaveBeenCalledWith({ mapClickActive: false })
  other.destroy()
  expect(map.activeDirectionsWidget).toBe(null)
  directions.activate()
  expect(map.activeDirectionsWidget).toBe(directions)
})

it('dragging the route adds a waypoint, and clicking the waypoint removes it', async () => {
  await openDirections({ mapClickActive: true })
  await directions.addStops(locations.slice(0, 2))
  const before = rows().map(({ textContent }) => textContent)
  const longest = directions.displayedRouteGraphics
    .map(({ geometry }) => (geometry as Polyline).getExtent()!)
    .sort((a, b) => b.getWidth() + b.getHeight() - a.getWidth() - a.getHeight())[0]!
  const tooltip = map.root.querySelector<HTMLElement>('.corvaneDirectionsRouteTooltip')!
  await drag(longest.getCenter(), 60, 90, () =>
    vi.waitUntil(() => tooltip.textContent!.includes('to nearby stops')).then(() => undefined),
  )
  await vi.waitUntil(() => results.length === 2)
  expect(directions.stops.map(({ feature }) => !!feature!.attributes['isWaypoint'])).toEqual([
    false,
    true,
    false,
  ])
  expect(rows().map(({ textContent }) => textContent)).not.toEqual(before)
  expect(directions.domNode.textContent).not.toContain('DWWP')
  expect(directions._getLetter(2)).toBe('2')
  expect(inputs().filter((input) => input.checkVisibility())).toHaveLength(2)
  expectConsistency()

  // A stop can also be dragged exactly sideways, and gets the name of its new location.
  const last = directions.stops[2]!
  await drag(last.feature!.geometry as Point, 0, 0)
  await drag(directions.stops[2]!.feature!.geometry as Point, 90, 0)
  await vi.waitUntil(() => results.length === 3)
  expect(names()[2]).not.toBe(last.name)
  expectConsistency()

  await drag(directions.stops[1]!.feature!.geometry as Point, 0, 0)
  await vi.waitUntil(() => results.length === 4)
  expect(names()).toHaveLength(2)
})

it('a finger next to a stop can drag it, and Escape moves it back', async () => {
  await openDirections({ mapClickActive: true })
  await directions.addStops(locations.slice(0, 2))
  const finger = { pointerType: 'touch', offsetX: 18 }
  const marker = () => directions.stopGraphics[1]!.geometry as Point
  const before = marker()
  await drag(marker(), -80, 30, () => userEvent.keyboard('{Escape}'), finger)
  expect(marker()).toEqual(before)
  expect(results).toHaveLength(1)
  expectConsistency()
  await drag(marker(), -80, 30, undefined, finger)
  await vi.waitUntil(() => results.length === 2)
  const [from, to] = [before, marker()].map((point) => map.toScreen(point, true))
  expect(to!.x - from!.x).toBeCloseTo(-80, 0)
  expectConsistency()
})

it("a stop can't be clicked or dragged while another tool has the map's clicks", async () => {
  await openDirections({ mapClickActive: true })
  await directions.addStops(locations.slice(0, 2))
  const point = directions.stopGraphics[1]!.geometry as Point
  const otherTool = takeClicks(map, () => handles())
  await drag(point, 0, 0)
  await drag(point, -80, 30)
  otherTool.remove()
  expect([map.infoWindow.isShowing, directions.stopGraphics[1]!.geometry]).toEqual([false, point])
})

it('changes the length units immediately, and finds routes that consider traffic, and walking routes', async () => {
  await openDirections({ stops: locations, directionsLengthUnits: units.KILOMETERS, routeTaskUrl: '' })
  expect(results).toHaveLength(1)
  const summary = () => button('corvaneResultsSummary').textContent!
  const length = Number.parseFloat(summary())
  expect(summary()).toContain('kilometers')
  // Screen readers announce the summary, too.
  expect(directions.domNode.querySelector('.toolkit-only-said[role=status]:not(:empty)')!.textContent).toBe(
    summary(),
  )
  directions.directionsLengthUnits = units.MILES
  expect(Number.parseFloat(summary())).toBeCloseTo(length / 1.609344, 1)
  directions.directionsLengthUnits = 'corvaneFurlongs'
  expect(directions.directionsLengthUnits).toBe(units.MILES)

  const minutes = () => Number(/(\d+) min/.exec(summary())![1])
  const driving = minutes()
  config.defaults.trafficService = `${services}/server/rest/services/Transportation/TrafficNow/MapServer`
  const layerCount = map.layerIds.length
  await userEvent.click(button('corvaneStopsOptionsButton'))
  await userEvent.click(button('corvaneUseTrafficOption'))
  await vi.waitUntil(() => results.length === 2)
  expect(map.layerIds).toHaveLength(layerCount + 1)
  const modes = directions.domNode.querySelector<HTMLSelectElement>('.corvaneTravelModesDDL')!
  await userEvent.selectOptions(modes, 'Walking Time')
  await vi.waitUntil(() => results.length === 3)
  expect(minutes()).toBeGreaterThan(4 * driving)
  expect(map.layerIds).toHaveLength(layerCount)
  await expect(directions._setTravelMode('Flying')).rejects.toBe('Flying')
})

it('highlights a maneuver on the map while the pointer or the keyboard focus is on it', async () => {
  await openDirections({ stops: locations.slice(0, 2), showSegmentPopup: true })
  const layer = directions.displayedRouteGraphics[0]!.getLayer()!
  const routeGraphicCount = layer.graphics.length
  const onHighlight = vi.fn()
  directions.on('segment-highlight', onHighlight)
  await userEvent.hover(rows()[1]!)
  expect(layer.graphics.length).toBe(routeGraphicCount + 3)
  expect(layer.graphics.at(-1)!.getContent()).toContain('2.</strong> Go')
  await userEvent.hover(button('corvaneStopsGetDirections'))
  expect(layer.graphics.length).toBe(routeGraphicCount)
  rows()[0]!.focus()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await expect.poll(() => map.infoWindow.isShowing).toBe(true)
  await userEvent.hover(rows()[2]!)
  expect(onHighlight).toHaveBeenCalledTimes(2)
  await userEvent.keyboard('{Enter}')
  expect([layer.graphics.length, map.infoWindow.isShowing]).toEqual([routeGraphicCount, false])
  await directions.clearDirections()
  await expect(directions.zoomToSegment(1)).rejects.toThrow('No directions.')
})

it('prints in a separate window, and says if the browser blocks it', async () => {
  await openDirections({ stops: locations.slice(0, 2) })
  const frame = document.body.appendChild(document.createElement('iframe'))
  const openSpy = vi.spyOn(window, 'open').mockReturnValue(frame.contentWindow)
  await userEvent.click(button('corvaneResultsPrint'))
  const printDocument = frame.contentDocument!
  await vi.waitUntil(() => printDocument.querySelector('#divMap .corvanePrintMapImg'))
  expect(openSpy.mock.calls[0]![1]).toBe('directions_widget_print')
  expect(printDocument.querySelectorAll('.corvanePrintDirections tr')).toHaveLength(rows().length)
  const notes = printDocument.querySelector<HTMLTextAreaElement>('#print_area')!
  notes.value = 'Bring the ladder'
  notes.dispatchEvent(new Event('input'))
  expect(printDocument.querySelector('#print_helper')!.textContent).toBe('Bring the ladder')
  openSpy.mockReturnValue(null)
  await userEvent.click(button('corvaneResultsPrint'))
  expect(getErrorText()).toContain('Allow pop-ups for this site')
  openSpy.mockRestore()
  frame.remove()
})

it.each([
  ['', /\/server\/results\/.*png$/],
  ['/switch/error:500', /^data:image/],
])(
  'prints the map image from the print service, or the page\'s own if the service fails; failure: "%s"',
  async (failure, source) => {
    const task = '/server/rest/services/Utilities/PrintingTools/GPServer/Export%20Web%20Map%20Task'
    await openDirections({ stops: locations.slice(0, 2), printTaskUrl: services + failure + task })
    const frame = document.body.appendChild(document.createElement('iframe'))
    const openSpy = vi.spyOn(window, 'open').mockReturnValue(frame.contentWindow)
    await userEvent.click(button('corvaneResultsPrint'))
    const getImage = () => frame.contentDocument!.querySelector<HTMLImageElement>('#divMap img')
    await vi.waitUntil(getImage)
    expect(getImage()!.src).toMatch(source)
    openSpy.mockRestore()
    frame.remove()
  },
)

it.each(['error:500', 'status:503', 'html', 'cut'])(
  'keeps the stops, and reports an error if the route service responds with %s',
  async (failure) => {
    await openDirections(
      { routeTaskUrl: `${services}/switch/${failure}${routePath}`, mapClickActive: true },
      false,
    )
    await vi.waitUntil(getErrorText)
    expect(getErrorText()).toContain("The route service can't be reached.")
    expect([directions.loaded, directions.mapClickActive]).toEqual([false, false])
    await directions.addStops(locations.slice(0, 2))
    expect(names().every(Boolean)).toBe(true)
    expect(results[0]).toBeInstanceOf(Error)
    expectConsistency()
  },
)

it("names a stop that isn't on any street, and finds the route once the service works again", async () => {
  await openDirections({ stops: [addresses[0]!, new Graphic(new Point(-97.5, 40.8, 4326))] })
  expect(results[0]).toBeInstanceOf(Error)
  expect(directions.errors[1]).toMatch(/^The stop ".*" isn’t on any street\.$/)
  expect(getErrorText()).not.toMatch(/_1\d\d\d/)
  directions.destroy()

  await openDirections({ routeTaskUrl: `${services}/switch/error:500${routePath}` }, false)
  await directions.updateStops(locations.slice(0, 2))
  await vi.waitUntil(getErrorText)
  directions.routeTask!._url.orig = services + routePath
  directions.routeTask!._url.path = `${services}${routePath}/solve`
  await userEvent.click(directions._errorNode.querySelector('button')!)
  await vi.waitUntil(() => rows().length)
  expect([directions.loaded, getErrorText()]).toEqual([true, ''])
})

it('accepts stops before the map has loaded', async () => {
  const container = document.body.appendChild(document.createElement('div'))
  container.style.cssText = 'width: 300px; height: 300px'
  const unloadedMap = new CorvaneMap(container, { center: [-96.7026, 40.8136], scale: 20_000 })
  await openDirections({ map: unloadedMap }, false)
  const cleared = directions.clearDirections()
  const updated = directions.updateStops(locations.slice(0, 2)).then(() => directions.getDirections())
  setTimeout(() => unloadedMap.loadNow(), 50)
  await cleared
  expect(await updated).toMatchObject({ routeResults: [{ directions: {} }] })
  expectConsistency()
  directions.destroy()
  unloadedMap.destroy()
  container.remove()
})

it('shows only the response to the last request, and reports if there is no route', async () => {
  await openDirections({ stops: locations.slice(0, 2) })
  const older = directions.getDirections()
  const newer = directions._changeStopOrder()
  await newer
  expect(await older).toBe(directions.solveResult)
  expect(results).toHaveLength(2)

  vi.spyOn(directions.routeTask!, 'solve').mockImplementation(
    () => Promise.reject(new Error('late')) as never,
  )
  expect(await directions.getDirections()).toBeInstanceOf(Error)
  expect(getErrorText()).toBe('No route could be found. Check the stops, or try again later.')
  const status = (stop: DirectionsStop) => stop.feature!.attributes['Status']
  expect(directions.stops.map(status)).toEqual([5, 5])
  expectConsistency()
})
