import { afterAll, beforeAll, expect, inject, it } from 'vitest'
import config from '../config'
import CorvaneMap from '../map'
import SimpleRenderer from '../renderers/SimpleRenderer'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import TimeExtent from '../TimeExtent'
import KMLLayer from './KMLLayer'
import LayerDrawingOptions from './LayerDrawingOptions'
import type Layer from './layer'
import OrluneDynamicMapServiceLayer from './OrluneDynamicMapServiceLayer'
import OrluneTiledMapServiceLayer from './OrluneTiledMapServiceLayer'
import WMSLayer from './WMSLayer'
import whenLoaded from './whenLoaded'

const services = inject('services')
const world = '/server/rest/services/World/MapServer'
const tiles = '/server/rest/services/Light/MapServer'
const wms = '/server/services/World/MapServer/WMSServer'

let map: CorvaneMap
const { timeout } = config.defaults.io
beforeAll(() => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [10, 50], zoom: 4 })
})
afterAll(() => {
  map.destroy()
  map.container.remove()
  config.defaults.io.timeout = timeout
})

const updateEnd = (layer: Layer) =>
  new Promise<Error | undefined>((resolve) => layer.on('update-end', (event) => resolve(event?.error)))

/** How much of the layer's canvas is drawn on, in thousandths. */
function getDrawnShare(layer: Layer): number {
  const canvas = layer.getNode()?.querySelector('canvas')
  if (!canvas) return 0
  const { data } = canvas
    .getContext('2d', { willReadFrequently: true })!
    .getImageData(0, 0, canvas.width, canvas.height)
  let count = 0
  for (let i = 3; i < data.length; i += 4) if (data[i]) count++
  return Math.round((count / (data.length / 4)) * 1000)
}

it('the map gets its levels from a tiled service, and a dynamic one is drawn on top', async () => {
  const base = new OrluneTiledMapServiceLayer(services + tiles)
  const layer = new OrluneDynamicMapServiceLayer(services + world, { id: 'world' })
  map.addLayer(base)
  map.addLayer(layer)
  expect(await updateEnd(layer)).toBeUndefined()
  expect(map.getLevel()).toBe(4)
  expect(map.getNumLevels()).toBe(base.tileInfo!.lods.length)
  expect(layer.layerInfos.map(({ name }) => name)).toEqual(['Cities', 'Borders', 'Countries'])
  expect(layer.visibleLayers).toEqual([0, 1, 2])
  await expect.poll(() => getDrawnShare(layer)).toBeGreaterThan(500)

  // Cities alone cover little of the canvas, and large ones even less.
  layer.setVisibleLayers([-1, -1, -1, 0], true)
  layer.setLayerDefinitions(['population > 1000000'])
  await updateEnd(layer)
  await expect.poll(() => getDrawnShare(layer)).toBeLessThan(100)
  expect(getDrawnShare(layer)).toBeGreaterThan(0)

  // The server uses the given renderer: with a transparent fill, only the countries' names are left.
  const renderer = new SimpleRenderer(new SimpleFillSymbol('solid', null, [0, 0, 0, 0]))
  layer.setVisibleLayers([2], true)
  layer.setLayerDefinitions(null)
  await updateEnd(layer)
  await expect.poll(() => getDrawnShare(layer)).toBeGreaterThan(300)
  layer.setLayerDrawingOptions([null, null, new LayerDrawingOptions({ renderer })])
  expect(await updateEnd(layer)).toBeUndefined()
  await expect.poll(() => getDrawnShare(layer)).toBeLessThan(150)
  layer.setLayerDrawingOptions(null)
  await updateEnd(layer)
  await expect.poll(() => getDrawnShare(layer)).toBeGreaterThan(300)
  layer.setVisibleLayers([-1])
  await expect.poll(() => getDrawnShare(layer)).toBe(0)

  const image = await layer.exportMapImage(null)
  expect(image).toMatchObject({ width: 400, height: 300 })
  map.removeLayer(layer)
})

it('a layer loads at once if its description is given', async () => {
  const first = new OrluneDynamicMapServiceLayer(services + world)
  await expect.poll(() => first.loaded).toBe(true)
  const second = new OrluneDynamicMapServiceLayer(services + world, { resourceInfo: first.resourceInfo })
  expect(second.loaded).toBe(true)
  expect(second.layerInfos).toEqual(first.layerInfos)
})

it("waiting for tiles ends with an error if the server doesn't send any", async () => {
  const { resourceInfo } = map.getLayer(map.layerIds[0]!) as OrluneTiledMapServiceLayer
  config.defaults.io.timeout = 300
  const layer = new OrluneTiledMapServiceLayer(`${services}/switch/never${tiles}`, { resourceInfo })
  const errors: Error[] = []
  layer.on('error', ({ error }) => errors.push(error))
  map.addLayer(layer)
  expect(await updateEnd(layer)).toBeInstanceOf(Error)
  expect(errors).toHaveLength(1)
  map.removeLayer(layer)
  config.defaults.io.timeout = timeout
})

it("the map's time is only sent to services whose data has a time", async () => {
  const layer = new OrluneDynamicMapServiceLayer(services + world, { id: 'timed' })
  await expect.poll(() => layer.loaded).toBe(true)
  map.addLayer(layer)
  let imageUrl = ''
  const requestUrl = () => layer.getImageUrl(map.extent, 400, 300, (url) => (imageUrl = url!))
  map.setTimeExtent(new TimeExtent(0, 1000))
  requestUrl()
  expect(new URL(imageUrl).searchParams.has('time')).toBe(false)
  layer.timeInfo = { timeExtent: null } as never
  requestUrl()
  expect(new URL(imageUrl).searchParams.get('time')).toBe('0,1000')
  map.setTimeExtent(null)
  map.removeLayer(layer)
})

it.each([
  ['WMS', () => new WMSLayer(services + wms)],
  ['KML', () => new KMLLayer(`${services}/files/sights.kml`)],
])('shows a %s service', async (_, createLayer) => {
  const layer = createLayer()
  map.addLayer(layer)
  await expect.poll(() => layer.loaded).toBe(true)
  if (layer instanceof KMLLayer) expect(layer.getLayers()[0]!.graphics.length).toBeGreaterThan(0)
  else {
    await updateEnd(layer)
    await expect.poll(() => getDrawnShare(layer)).toBeGreaterThan(500)
  }
  map.removeLayer(layer)
})

it("a WMS layer uses the web map's description if the service's own can't be read", async () => {
  const storedInfo = {
    version: '1.1.1',
    layerInfos: [{ name: 'a' }, { name: 'b' }],
    spatialReferences: [3857],
  }
  const layer = await whenLoaded(new WMSLayer(`${services}/switch/status:404${wms}`, { storedInfo }))
  layer.getImageUrl(map.extent, 10, 10, (url) => {
    expect(Object.fromEntries(new URL(url!).searchParams)).toMatchObject({
      LAYERS: 'a,b',
      SRS: 'EPSG:3857',
    })
  })
  expect.assertions(1)
})

it.each([
  ['status:404', world],
  ['status:500', tiles],
  ['html', world],
  ['html', tiles],
  ['cut', world],
  ['error:400', world],
  ['never', tiles],
  ['html', wms],
  ['cut', wms],
])('a response of %s is reported as an error, and the map still works', async (failure, path) => {
  config.defaults.io.timeout = 500
  const url = `${services}/switch/${failure}${path}`
  const LayerClass =
    path === tiles ? OrluneTiledMapServiceLayer : path === wms ? WMSLayer : OrluneDynamicMapServiceLayer
  const layer = new LayerClass(url)
  const errors: (Error | undefined)[] = []
  const handle = map.on('layer-add-result', ({ error }) => errors.push(error))
  layer.on('error', ({ error }) => errors.push(error))
  map.addLayer(layer)
  await expect.poll(() => errors.length).toBe(2)
  handle.remove()
  expect(errors[0]).toBeInstanceOf(Error)
  expect(errors[1]).toBe(errors[0])
  expect(layer.loaded).toBe(false)
  map.removeLayer(layer)
  await map.setLevel(map.getLevel() === 4 ? 5 : 4)
})

it('the map starts with its own options if the only service fails', async () => {
  const container = document.createElement('div')
  document.body.append(container)
  const newMap = new CorvaneMap(container, { center: [10, 50] })
  newMap.addLayer(new OrluneTiledMapServiceLayer(`${services}/switch/html${tiles}`))
  await expect.poll(() => newMap.loaded).toBe(true)
  expect(newMap.spatialReference.isWebMercator()).toBe(true)
  newMap.destroy()
  container.remove()
})
