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
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [-96.7026, 40.8136], zoom: 14 })
  map.loadNow()
  const layer = new StreamLayer(url, { id: 'buses', ...options })
  map.addLayer(await whenLoaded(layer))
  return layer
}
const nextMessage = (layer: StreamLayer) => new Promise((resolve) => layer.once('message', resolve))

it('each tracked object is shown at its latest position, with as many earlier ones as requested', async () => {
  const layer = await open()
  await nextMessage(layer)
  const [first] = layer.getLatestObservations()
  expect(first!.attributes).toMatchObject({ BUS: '101', LINE: 'Downtown Circle' })
  layer.setMaximumTrackPoints(2)
  await expect.poll(() => layer.graphics.length).toBe(48)
  expect(layer.getLatestObservations().length).toBe(24)
  layer.setMaximumTrackPoints(1)
  expect(layer.graphics.length).toBe(24)
  expect(layer.graphics).not.toContain(first)

  const onDisconnected = vi.fn()
  layer.disconnect(onDisconnected)
  expect([layer.connected, onDisconnected.mock.calls.length, layer.graphics.length]).toEqual([false, 1, 24])
  layer.clear()
  expect(layer.getLatestObservations()).toEqual([])
  layer.connect()
  await nextMessage(layer)
})

const nextFilterChange = (layer: StreamLayer) =>
  new Promise<{ filter: object; error?: Error }>((resolve) => layer.once('filter-change', resolve))

it('the service filters observations, and "filter-change" reports the filter that applies', async () => {
  const layer = await open({ definitionExpression: "COLOR = 'red'" })
  await expect.poll(() => layer.graphics.length).toBe(6)

  const west = new Extent(-97, 40, -96.7026, 42, 4326)
  layer.setDefinitionExpression(null)
  layer.setGeometryDefinition(west)
  layer.clear()
  expect(await nextFilterChange(layer)).toEqual({ filter: { where: null, geometry: west }, error: undefined })
  await expect.poll(() => layer.graphics.length).toBeGreaterThan(5)
  expect(layer.graphics.length).toBeLessThan(24)
  expect(layer.graphics.every(({ geometry }) => west.intersects(geometry!.getExtent()!))).toBe(true)

  layer.setDefinitionExpression('COLOR = (')
  const { filter, error } = await nextFilterChange(layer)
  expect([filter, error?.message]).toEqual([{ where: null, geometry: west }, 'The clause is not valid.'])
  expect(layer.getFilter()).toEqual(filter)
  await nextMessage(layer)
})

it("nothing is shown while the service rejects the map's filter", async () => {
  const layer = await open({ definitionExpression: 'COLOR = (' })
  await nextFilterChange(layer)
  expect([layer.graphics.length, layer.drawingError]).toEqual([
    0,
    'The clause is not valid. Not understood: the end of the clause',
  ])
  layer.setDefinitionExpression("COLOR = 'red'")
  await expect.poll(() => layer.graphics.length).toBe(6)
  expect(layer.drawingError).toBeNull()
})

it('a lost connection is restored, with the filter', async () => {
  const sockets: WebSocket[] = []
  const Original = globalThis.WebSocket
  vi.stubGlobal(
    'WebSocket',
    class extends Original {
      constructor(socketUrl: string) {
        super(socketUrl)
        sockets.push(this)
      }
    },
  )
  const layer = await open({ definitionExpression: "COLOR = 'red'" })
  await nextMessage(layer)
  const lost = new Promise((resolve) => layer.once('disconnect', resolve))
  sockets.at(-1)!.close()
  expect(await lost).toEqual({ willReconnect: true })
  expect(layer.drawingError).toContain('lost')
  layer.clear()
  await expect.poll(() => layer.graphics.length).toBe(6)
  expect([layer.connected, layer.drawingError]).toEqual([true, null])
  vi.unstubAllGlobals()
})
