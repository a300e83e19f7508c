import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import config from '../config'
import CorvaneMap from '../map'
import GeoRSSLayer from './GeoRSSLayer'
import GraphicsLayer from './GraphicsLayer'
import type { GeneratedCollection } from './ServiceGeneratedFeatureCollection'
import whenLoaded from './whenLoaded'

const services = inject('services')
const feedUrl = `${services}/files/events.xml`
let map: CorvaneMap
beforeEach(() => {
  config.defaults.geoRSSService = `${services}/portal/sharing/rest/rss`
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [-110, 40], zoom: 4 })
  map.loadNow()
})
afterEach(() => {
  vi.restoreAllMocks()
  map.destroy()
  map.container.remove()
})

it("a feed's feature layers, one for each geometry type, are hidden, refreshed, and removed with it", async () => {
  const layer = new GeoRSSLayer(feedUrl, { id: 'events', opacity: 0.5 })
  map.addLayer(await whenLoaded(layer))
  expect(map.graphicsLayerIds).toEqual(['events_0', 'events_1', 'events_2'])
  const featureLayers = layer.getFeatureLayers()
  expect(layer.items.length).toBe(featureLayers.flatMap(({ graphics }) => graphics).length)
  expect(layer.items.every(({ geometry }) => geometry!.spatialReference.isWebMercator())).toBe(true)
  expect(featureLayers.map(({ opacity, capabilities }) => [opacity, capabilities])).toEqual(
    Array(3).fill([0.5, 'Query,Data']),
  )
  expect(featureLayers[0]!.infoTemplate).toBeTruthy()
  expect(featureLayers.map(({ name }) => name)).toEqual(
    ['Points', 'Lines', 'Areas'].map((kind) => `${layer.name} - ${kind}`),
  )
  layer.hide()
  expect(featureLayers.some(({ visible }) => visible)).toBe(false)
  layer.show()

  // A failed refresh changes nothing. The next one replaces the layers, in the same position.
  const onError = vi.fn()
  layer.on('error', onError)
  const fetchSpy = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('No connection'))
  layer.refresh()
  layer.refresh()
  await expect.poll(() => onError.mock.calls.length).toBe(1)
  expect(onError.mock.calls[0]![0].error.message).toMatch(`Unable to load resource: ${feedUrl} `)
  expect(layer.getFeatureLayers()).toEqual(featureLayers)
  const above = new GraphicsLayer({ id: 'above' })
  map.addLayer(above)
  const refreshed = new Promise((resolve) => layer.once('refresh', resolve))
  layer.refresh()
  await refreshed
  expect(new URL(String(fetchSpy.mock.lastCall![0])).searchParams.get('refresh')).toBe('true')
  expect(map.graphicsLayerIds).toEqual(['events_0', 'events_1', 'events_2', 'above'])
  expect(map.getLayer('events_0')).not.toBe(featureLayers[0])
  map.removeLayer(layer)
  expect(map.graphicsLayerIds).toEqual(['above'])
})

it('a feed adopts the visibility that the service returns, leaves out empty layers, and uses the symbols in its options', async () => {
  const points = (names: string[]) => ({
    layerDefinition: { geometryType: 'corvaneGeometryPoint' as const, fields: [] },
    featureSet: { features: names.map((name, x) => ({ geometry: { x, y: 1 }, attributes: { name } })) },
  })
  const response: GeneratedCollection = {
    visibility: 0,
    featureCollection: { layers: [points(['a']), points([]), points(['b', 'c'])] },
  }
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json(response))
  const symbol = { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 20, color: [1, 2, 3, 255] }
  const layer = await whenLoaded(new GeoRSSLayer(feedUrl, { id: 'x', pointSymbol: symbol }))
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
