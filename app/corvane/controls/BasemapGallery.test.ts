import { afterEach, expect, inject, it, vi } from 'vitest'
import config from '../config'
import Extent from '../geometry/Extent'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import allLayersOf from '../orlune/allLayersOf.fixture'
import orluneUtils from '../orlune/utils'
import Basemap, { type BasemapOptions } from './Basemap'
import BasemapGallery, { type BasemapGalleryOptions } from './BasemapGallery'
import BasemapLayer, { type BasemapLayerJSON } from './BasemapLayer'

const services = inject('services')
const server = `${services}/server/rest/services`
const at = (name: string, more: BasemapLayerJSON = {}) => ({ url: `${server}/${name}/MapServer`, ...more })

let map: CorvaneMap
const galleries: BasemapGallery[] = []
afterEach(() => {
  for (const gallery of galleries.splice(0)) gallery.destroy()
  map.destroy()
  map.container.remove()
})

/** A map of Europe with its countries above a light basemap. */
async function open(basemaps: Record<string, BasemapLayerJSON[]>, more: Partial<BasemapGalleryOptions> = {}) {
  const box = document.createElement('div')
  box.style.cssText = 'width: 500px; height: 400px'
  document.body.append(box)
  const operationalLayers = [{ id: 'countries', url: `${server}/World/MapServer` }]
  const response = await orluneUtils.createMap(
    { baseMap: { baseMapLayers: [{ id: 'ground', ...at('Light') }] }, operationalLayers },
    box,
    { mapOptions: { extent: new Extent(0, 40, 20, 55, 4326) } },
  )
  map = response.map
  await allLayersOf(response)
  const node = document.createElement('div')
  document.body.append(node)
  const gallery = new BasemapGallery(
    {
      map,
      showOrluneBasemaps: false,
      basemaps: Object.entries(basemaps).map(
        ([id, layers]) =>
          new Basemap({ id, title: id, layers: layers.map((layer) => new BasemapLayer(layer)) }),
      ),
      ...more,
    },
    node,
  )
  galleries.push(gallery)
  const errors: string[] = []
  gallery.on('error', (message) => errors.push(message.replace(/^corvane\.controls\.\w+: /, '')))
  let changes = 0
  gallery.on('selection-change', () => changes++)
  await vi.waitUntil(() => gallery.loaded)
  return { gallery, errors, changes: () => changes }
}

const shown = () =>
  map.layerIds.map((id) => {
    const { url, _basemapGalleryLayerType: part } = map.getLayer(id) as Layer
    return `${url?.split('/').at(-2)} ${part ?? ''}`.trim()
  })

it('replaces the previous basemap with the selected one, whose layers go below and above all others', async () => {
  const { gallery, errors, changes } = await open({
    Continents: [
      at('Dark', { opacity: 0 }),
      at('World', { visibleLayers: [2] }),
      at('World', { isReference: true }),
    ],
    Night: [at('Night')],
  })
  gallery.domNode.querySelector('a')!.click()
  await vi.waitUntil(() => map.layerIds.length === 4)
  expect(shown()).toEqual(['Dark basemap', 'World basemap', 'World', 'World reference'])
  const [ground, countries] = map.layerIds.map((id) => map.getLayer(id)!)
  expect([ground!.opacity, countries!.opacity]).toEqual([0, 1])
  expect(countries).toMatchObject({ visibleLayers: [2] })
  await expect.poll(() => map.root.querySelectorAll('[data-reference="true"]').length).toBe(1)
  expect(gallery.domNode.querySelector('.corvaneBasemapGallerySelectedNode')!.id).toBe(
    'galleryNode_Continents',
  )

  // Of two quick selections, only the last one counts.
  await Promise.all([gallery.select('Continents'), gallery.select('Night')])
  expect(shown()).toEqual(['Night basemap', 'World'])
  expect([changes(), errors]).toEqual([2, []])
})

it("keeps the map as it is, and says why, if a basemap can't be shown", async () => {
  const gone = { url: `${services}/switch/error:500/server/rest/services/Dark/MapServer` }
  const { gallery, errors, changes } = await open({
    gone: [gone],
    bing: [{ type: 'BingMapsRoad' }],
    vector: [{ type: 'VectorTileLayer', styleUrl: 'style.json' }],
    empty: [],
    features: [{ url: `${server}/World/FeatureServer` }],
  })
  gallery.basemaps.push(new Basemap({ id: 'lost', itemId: 'nothing-there' } as BasemapOptions, gallery))
  const before = shown()
  for (const id of ['gone', 'bing', 'vector', 'lost', 'empty', 'features']) await gallery.select(id)
  expect(shown()).toEqual(before)
  expect(errors).toEqual([
    'could not access basemap item.',
    'Invalid Bing Maps key.',
    'could not access basemap item.',
    'could not access basemap item.',
    'could not access basemap item.',
    'could not access basemap item.',
  ])
  expect([changes(), gallery.getSelected(), gallery.isSelecting]).toEqual([0, null, false])
})

it('shows vector tiles with their labels above all layers, and tiles that require a key', async () => {
  const styles = `${server}/Streets/VectorTileServer/resources/styles`
  const part = (name: string, more = {}) => ({
    type: 'VectorTileLayer',
    styleUrl: `${styles}/${name}.json`,
    ...more,
  })
  config.defaults.bingMapsHost = new URL(services).host
  const { gallery, errors } = await open(
    {
      Streets: [part('ground'), part('names', { isReference: true })],
      Road: [{ type: 'BingMapsRoad' }],
      Nameless: [part('ground'), part('gone', { isReference: true })],
    },
    { bingMapsKey: 'a key' },
  )
  await gallery.select('Streets')
  expect([map.layerIds.length, errors]).toEqual([3, []])
  const [ground, countries, names] = map.layerIds.map((id) => map.getLayer(id)!)
  expect(ground!.url).toMatch(/ground/)
  await expect.poll(() => names!.getNode()?.dataset['reference']).toBe('true')
  expect(names!.engineLayer.getZIndex()).toBeGreaterThan(countries!.engineLayer.getZIndex()!)
  await gallery.select('Road')
  expect([map.layerIds.length, map.layerIds[0], errors]).toEqual([2, 'layer_bing', []])
  vi.spyOn(console, 'error').mockImplementationOnce(() => {})
  await gallery.select('Nameless')
  expect([map.layerIds.length, errors]).toEqual([2, ['The labels of this basemap could not be loaded.']])
})

it('moves the map to a basemap that covers another area', async () => {
  const { gallery } = await open({ states: [at('UnitedStatesOnly')], near: [at('Dark')] })
  const [states, near] = gallery.basemaps
  const place = map.extent
  await gallery.select(near!.id)
  expect(map.extent).toBe(place)
  const fullExtent = { xmin: -124, ymin: 32, xmax: -114, ymax: 42, spatialReference: { wkid: 4326 } }
  states!.layers![0]!.serviceInfoResponse = { mapName: 'West', layers: [], fullExtent }
  await gallery.select(states!.id)
  expect(map.extent.getCenter().getLongitude()).toBeCloseTo(-119, 0)
})

it('lists the basemaps of a portal by name, before those that were passed to it', async () => {
  const { gallery, errors } = await open(
    { Own: [at('Dark')] },
    { showOrluneBasemaps: true, portalUrl: `${services}/portal` },
  )
  const titles = gallery.basemaps.map(({ title }) => title)
  expect(titles.pop()).toBe('Own')
  expect(titles.length).toBeGreaterThan(4)
  expect(titles).toEqual([...titles].sort())
  await gallery.select(gallery.basemaps.find(({ title }) => title === 'Countries')!.id)
  expect(shown()[0]).toBe('Countries basemap')

  const none = new BasemapGallery({ map, basemapsGroup: { id: 'nobody' }, portalUrl: `${services}/portal` })
  galleries.push(none)
  none.on('error', (message) => errors.push(message))
  await vi.waitUntil(() => none.loaded)
  expect(errors).toEqual(['corvane.controls.BasemapGallery: could not find group for basemaps.'])
})
