/*
 * Tests the locate button on a real map with a simulated `navigator.geolocation`. The mocks store
 * the callbacks that the button passes in, and a test then calls them through `device` to deliver
 * a position or keep silent. `createButton` sets up the map and collects the "locate" events in
 * `events`. Handling a position is asynchronous because the map moves first, so the tests wait for
 * the promise or poll the number of events.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import Point from '../geometry/Point'
import { webMercatorTiles } from '../layers/webMercatorTiles'
import CorvaneMap from '../map'
import LocateButton, { type LocateButtonOptions, type LocateEvent } from './LocateButton'

type OnSuccess = (position: GeolocationPosition) => void
type OnError = (error: GeolocationPositionError) => void

/** A simulated device, whose position the test sets. */
const device = {
  sendPosition: (() => {}) as OnSuccess,
  sendError: (() => {}) as OnError,
  watches: new Set<number>(),
}

let map: CorvaneMap
let button: LocateButton
let events: LocateEvent[]

beforeEach(() => {
  // The latest request replaces the callbacks of the one before, so `device` speaks to whichever
  // call came last.
  const setCallbacks = (sendPosition: OnSuccess, sendError: OnError) =>
    Object.assign(device, { sendPosition, sendError })
  vi.spyOn(navigator.geolocation, 'getCurrentPosition').mockImplementation((onSuccess, onError) => {
    setCallbacks(onSuccess, onError as OnError)
  })
  let last = 0
  vi.spyOn(navigator.geolocation, 'watchPosition').mockImplementation((onSuccess, onError) => {
    setCallbacks(onSuccess, onError as OnError)
    // IDs start at 1 and stay in the set until `clearWatch` removes them, so an empty set means
    // that tracking has really ended.
    device.watches.add(++last)
    return last
  })
  vi.spyOn(navigator.geolocation, 'clearWatch').mockImplementation((id) => device.watches.delete(id))
})

afterEach(() => {
  vi.restoreAllMocks()
  button.destroy()
  map.destroy()
  map.container.remove()
})

function createButton(options: LocateButtonOptions = {}): LocateButton {
  const container = document.createElement('div')
  container.style.cssText = 'width: 600px; height: 400px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [0, 0], zoom: 3, lods: webMercatorTiles(0, 18).lods })
  map.loadNow()
  button = new LocateButton({ map, ...options })
  button.startup()
  events = []
  button.on('locate', (event) => events.push(event))
  return button
}

/**
 * The accuracy serves as the scale when a test sets none, so tracking here asks for 1:100,000.
 */
const positionAt = (longitude: number, latitude: number) =>
  ({ coords: { longitude, latitude, accuracy: 100_000 }, timestamp: 1 }) as GeolocationPosition

/**
 * Projecting to the map's reference and back is inexact, so degrees are rounded to two decimals.
 */
const getCenter = () => {
  const center = map.extent.getCenter()
  return [center.getLongitude(), center.getLatitude()].map((degrees) => Math.round(degrees * 100) / 100)
}

it("moves the map to the device's location once, and marks it", async () => {
  createButton({ scale: 50_000 })
  const located = button.locate()
  device.sendPosition(positionAt(24.94, 60.17))
  const { graphic, scale } = (await located) as LocateEvent
  expect(getCenter()).toEqual([24.94, 60.17])
  expect(map.getLevel()).toBe(14)
  // The event has the requested scale, although the map itself settles on one of its fixed levels.
  expect(scale).toBe(50_000)
  expect(map.graphics.graphics).toEqual([graphic])
  expect(events).toEqual([await located])
  button.clear()
  expect(map.graphics.graphics).toEqual([])
})

it('tracking moves a single marker, and ignores positions that arrive after it was stopped', async () => {
  createButton({ useTracking: true })
  expect(await button.locate()).toEqual({ tracking: true })
  for (const longitude of [10, 12]) {
    device.sendPosition(positionAt(longitude, 50))
    await expect.poll(() => events.length).toBe(longitude === 10 ? 1 : 2)
    expect(getCenter()).toEqual([longitude, 50])
  }
  expect(map.graphics.graphics).toHaveLength(1)
  expect(map.graphics.graphics[0]!.attributes).toMatchObject({ position: { coords: { longitude: 12 } } })
  // Moves the map away, as a user might, to check that the next position brings it back.
  await map.centerAt(new Point(40, 50, 4326))
  device.sendPosition(positionAt(13, 50))
  await expect.poll(() => events.length).toBe(3)
  expect(getCenter()).toEqual([13, 50])
  // Less than a pixel away
  const { extent } = map
  device.sendPosition(positionAt(13.0001, 50))
  await expect.poll(() => events.length).toBe(4)
  // Compares identity: the same extent object means that the map wasn't moved at all.
  expect(map.extent).toBe(extent)

  expect(await button.locate()).toEqual({ tracking: false })
  expect(device.watches.size).toBe(0)
  // The mock still calls the old callback after `clearWatch`, which imitates a position that was
  // already on its way.
  device.sendPosition(positionAt(80, 20))
  // There is no event to poll for when nothing should happen, so a fixed wait gives a wrong
  // reaction time to show.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect([events.length, ...getCenter()]).toEqual([4, 13, 50])
})

it('gives up after the timeout, and ignores a late response', async () => {
  createButton({ timeout: 30 })
  await expect(button.locate()).rejects.toThrow('LocateButton::time expired for getting location.')
  expect(events[0]!.error).toBeInstanceOf(Error)
  // The promise was already rejected by the timeout, so this position can't resolve it or move the
  // map.
  device.sendPosition(positionAt(80, 20))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(getCenter()).toEqual([0, 0])
})
