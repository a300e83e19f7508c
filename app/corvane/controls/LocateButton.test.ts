import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import Point from '../geometry/Point'
import { webMercatorTiles } from '../layers/webMercatorTiles'
import CorvaneMap from '../map'
import LocateButton, { type LocateButtonOptions, type LocateEvent } from './LocateButton'

type Answer = (position: GeolocationPosition) => void
type Failure = (error: GeolocationPositionError) => void

/** A simulated device, whose position the test sets. */
const device = {
  answer: (() => {}) as Answer,
  fail: (() => {}) as Failure,
  watches: new Set<number>(),
}

let map: CorvaneMap
let button: LocateButton
let told: LocateEvent[]

beforeEach(() => {
  const ask = (answer: Answer, fail: Failure) => Object.assign(device, { answer, fail })
  vi.spyOn(navigator.geolocation, 'getCurrentPosition').mockImplementation((answer, fail) => {
    ask(answer, fail as Failure)
  })
  let last = 0
  vi.spyOn(navigator.geolocation, 'watchPosition').mockImplementation((answer, fail) => {
    ask(answer, fail as Failure)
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

function make(options: LocateButtonOptions = {}): LocateButton {
  const box = document.createElement('div')
  box.style.cssText = 'width: 600px; height: 400px'
  document.body.append(box)
  map = new CorvaneMap(box, { center: [0, 0], zoom: 3, lods: webMercatorTiles(0, 18).lods })
  map.loadNow()
  button = new LocateButton({ map, ...options })
  button.startup()
  told = []
  button.on('locate', (event) => told.push(event))
  return button
}

const at = (longitude: number, latitude: number) =>
  ({ coords: { longitude, latitude, accuracy: 100_000 }, timestamp: 1 }) as GeolocationPosition

const middle = () => {
  const center = map.extent.getCenter()
  return [center.getLongitude(), center.getLatitude()].map((degrees) => Math.round(degrees * 100) / 100)
}

it("moves the map to the device's location once, and marks it", async () => {
  make({ scale: 50_000 })
  const found = button.locate()
  device.answer(at(24.94, 60.17))
  const { graphic, scale } = (await found) as LocateEvent
  expect(middle()).toEqual([24.94, 60.17])
  expect(map.getLevel()).toBe(14)
  expect(scale).toBe(50_000)
  expect(map.graphics.graphics).toEqual([graphic])
  expect(told).toEqual([await found])
  button.clear()
  expect(map.graphics.graphics).toEqual([])
})

it('tracking moves a single marker, and ignores positions that arrive after it was stopped', async () => {
  make({ useTracking: true })
  expect(await button.locate()).toEqual({ tracking: true })
  for (const longitude of [10, 12]) {
    device.answer(at(longitude, 50))
    await expect.poll(() => told.length).toBe(longitude === 10 ? 1 : 2)
    expect(middle()).toEqual([longitude, 50])
  }
  expect(map.graphics.graphics).toHaveLength(1)
  expect(map.graphics.graphics[0]!.attributes).toMatchObject({ position: { coords: { longitude: 12 } } })
  await map.centerAt(new Point(40, 50, 4326))
  device.answer(at(13, 50))
  await expect.poll(() => told.length).toBe(3)
  expect(middle()).toEqual([40, 50])

  expect(await button.locate()).toEqual({ tracking: false })
  expect(device.watches.size).toBe(0)
  device.answer(at(80, 20))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect([told.length, ...middle()]).toEqual([3, 40, 50])
})

it('gives up after the timeout, and ignores a late response', async () => {
  make({ timeout: 30 })
  await expect(button.locate()).rejects.toThrow('LocateButton::time expired for getting location.')
  expect(told[0]!.error).toBeInstanceOf(Error)
  device.answer(at(80, 20))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(middle()).toEqual([0, 0])
})
