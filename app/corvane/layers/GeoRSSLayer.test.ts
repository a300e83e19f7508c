import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import config from '../config'
import CorvaneMap from '../map'
import GeoRSSLayer from './GeoRSSLayer'
import GraphicsLayer from './GraphicsLayer'
import type { GeneratedCollection } from './ServiceGeneratedFeatureCollection'
import whenLoaded from './whenLoaded'

const services = inject('services')
const feed = `${services}/files/events.xml`
let map: CorvaneMap
beforeEach(() => {
  config.defaults.geoRSSService = `${services}/portal/sharing/rest/rss`
  const box = document.createElement('div')
  box.style.cssText = 'width: 400px; height: 300px'
  document.body.append(box)
  map = new CorvaneMap(box, { center: [-110, 40], zoom: 4 })
  map.loadNow()
})
afterEach(() => {
  vi.restoreAllMocks()
  map.destroy()
  map.container.remove()
})

it('a feed adds a feature layer for each geometry type, and hides, refreshes, and removes these layers with itself', async () => {
  const layer = new GeoRSSLayer(feed, { id: 'events', opacity: 0.5 })
  map.addLayer(await whenLoaded(layer))
  expect(map.graphicsLayerIds).toEqual(['events_0', 'events_1', 'events_2'])
  const inner = layer.getFeatureLayers()
  expect(layer.items.length).toBe(inner.flatMap(({ graphics }) => graphics).length)
  expect(layer.items.every(({ geometry }) => geometry!.spatialReference.isWebMercator())).toBe(true)
  expect(inner.map(({ opacity, capabilities }) => [opacity, capabilities])).toEqual(
    Array(3).fill([0.5, 'Query,Data']),
  )
  expect(inner[0]!.infoTemplate).toBeTruthy()
  expect(inner.map(({ name }) => name)).toEqual(
    ['Points', 'Lines', 'Areas'].map((kind) => `${layer.name} - ${kind}`),
  )
  layer.hide()
  expect(inner.some(({ visible }) => visible)).toBe(false)
  layer.show()

  // A failed refresh changes nothing. The next one replaces the layers, in the same position.
  const told = vi.fn()
  layer.on('error', told)
  const asked = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('No connection'))
  layer.refresh()
  layer.refresh()
  await expect.poll(() => told.mock.calls.length).toBe(1)
  expect(told.mock.calls[0]![0].error.message).toMatch(`Unable to load resource: ${feed} `)
  expect(layer.getFeatureLayers()).toEqual(inner)
  const above = new GraphicsLayer({ id: 'above' })
  map.addLayer(above)
  const renewed = new Promise((resolve) => layer.once('refresh', resolve))
  layer.refresh()
  await renewed
  expect(new URL(String(asked.mock.lastCall![0])).searchParams.get('refresh')).toBe('true')
  expect(map.graphicsLayerIds).toEqual(['events_0', 'events_1', 'events_2', 'above'])
  expect(map.getLayer('events_0')).not.toBe(inner[0])
  map.removeLayer(layer)
  expect(map.graphicsLayerIds).toEqual(['above'])
})

it('a feed adopts the visibility that the service returns, leaves out empty layers, and uses the symbols in its options', async () => {
  const points = (names: string[]) => ({
    layerDefinition: { geometryType: 'corvaneGeometryPoint' as const, fields: [] },
    featureSet: { features: names.map((name, x) => ({ geometry: { x, y: 1 }, attributes: { name } })) },
  })
  const answer: GeneratedCollection = {
    visibility: 0,
    featureCollection: { layers: [points(['a']), points([]), points(['b', 'c'])] },
  }
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json(answer))
  const symbol = { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 20, color: [1, 2, 3, 255] }
  const layer = await whenLoaded(new GeoRSSLayer(feed, { id: 'x', pointSymbol: symbol }))
  expect(layer.visible).toBe(false)
  expect(layer.getFeatureLayers().map(({ id }) => id)).toEqual(['x_0', 'x_2'])
  expect(layer.items.map(({ attributes }) => attributes['name'])).toEqual(['b', 'c'])
  expect(
    (layer.getFeatureLayers()[1]!.renderer!.toJson() as unknown as { symbol: object }).symbol,
  ).toMatchObject({
    size: 20,
  })

  const error = vi.spyOn(console, 'error').mockReturnValue()
  map.spatialReference.wkid = 2154
  map.addLayer(layer)
  expect(map.graphicsLayerIds).toEqual([])
  expect(String(error.mock.lastCall)).toContain('unsupported workflow')
})
