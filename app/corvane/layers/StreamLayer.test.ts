import { afterEach, expect, inject, it, vi } from 'vitest'
import Extent from '../geometry/Extent'
import CorvaneMap from '../map'
import StreamLayer from './StreamLayer'
import whenLoaded from './whenLoaded'

const url = `${inject('services')}/server/rest/services/Buses/StreamServer`
let map: CorvaneMap
afterEach(() => {
  map.destroy()
  map.container.remove()
})

async function open(options: object = {}): Promise<StreamLayer> {
  const box = document.createElement('div')
  box.style.cssText = 'width: 400px; height: 300px'
  document.body.append(box)
  map = new CorvaneMap(box, { center: [-96.7026, 40.8136], zoom: 14 })
  map.loadNow()
  const layer = new StreamLayer(url, { id: 'buses', ...options })
  map.addLayer(await whenLoaded(layer))
  return layer
}
const heard = (layer: StreamLayer) => new Promise((resolve) => layer.once('message', resolve))

it('shows each thing where it is now, with as much of its way as is wished', async () => {
  const layer = await open()
  await heard(layer)
  const [first] = layer.getLatestObservations()
  expect(first!.attributes).toMatchObject({ BUS: '101', LINE: 'Downtown Circle' })
  layer.setMaximumTrackPoints(2)
  await heard(layer)
  expect([layer.getLatestObservations().length, layer.graphics.length]).toEqual([24, 48])
  layer.setMaximumTrackPoints(1)
  expect(layer.graphics.length).toBe(24)
  expect(layer.graphics).not.toContain(first)

  const stopped = vi.fn()
  layer.disconnect(stopped)
  expect([layer.connected, stopped.mock.calls.length, layer.graphics.length]).toEqual([false, 1, 24])
  layer.clear()
  expect(layer.getLatestObservations()).toEqual([])
  layer.connect()
  await heard(layer)
})

it('takes only what its filter lets through', async () => {
  const layer = await open({ definitionExpression: "COLOR = 'red'" })
  await heard(layer)
  expect(layer.graphics.length).toBe(6)
  const told = vi.fn()
  layer.on('filter-change', told)
  const west = new Extent(-97, 40, -96.7026, 42, 4326)
  layer.setDefinitionExpression(null)
  layer.setGeometryDefinition(west)
  expect(told.mock.lastCall![0].filter).toEqual({ where: null, geometry: west })
  expect(() => layer.setDefinitionExpression('COLOR = (')).toThrow()
  layer.clear()
  await heard(layer)
  expect(layer.graphics.length).toBeGreaterThan(5)
  expect(layer.graphics.length).toBeLessThan(24)
  expect(layer.graphics.every(({ geometry }) => west.intersects(geometry!.getExtent()!))).toBe(true)
})

it('comes back by itself when the service was lost', async () => {
  const sockets: WebSocket[] = []
  const Original = globalThis.WebSocket
  vi.stubGlobal(
    'WebSocket',
    class extends Original {
      constructor(address: string) {
        super(address)
        sockets.push(this)
      }
    },
  )
  const layer = await open()
  await heard(layer)
  const lost = new Promise((resolve) => layer.once('disconnect', resolve))
  sockets.at(-1)!.close()
  expect(await lost).toEqual({ willReconnect: true })
  await heard(layer)
  expect(layer.connected).toBe(true)
  vi.unstubAllGlobals()
})
