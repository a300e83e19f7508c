import { afterEach, expect, inject, it, vi } from 'vitest'
import config from '../config'
import Extent from '../geometry/Extent'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import orluneUtils from '../orlune/utils'
import waitForAllLayers from '../orlune/waitForAllLayers.fixture'
import Basemap, { type BasemapOptions } from './Basemap'
import BasemapGallery, { type BasemapGalleryOptions } from './BasemapGallery'
import BasemapLayer, { type BasemapLayerJSON } from './BasemapLayer'

const services = inject('services')
const server = `${services}/server/rest/services`
const mapService = (name: string, options: BasemapLayerJSON = {}) => ({
  url: `${server}/${name}/MapServer`,
  ...options,
})

let map: CorvaneMap
const galleries: BasemapGallery[] = []
afterEach(() => {
  for (const gallery of galleries.splice(0)) gallery.destroy()
  map.destroy()
  map.container.remove()
})

/** A map of Europe with its countries above a light basemap. */
async function openGallery(
  basemaps: Record<string, BasemapLayerJSON[]>,
  options: Partial<BasemapGalleryOptions> = {},
) {
  const container = document.createElement('div')
  container.style.cssText = 'width: 500px; height: 400px'
  document.body.append(container)
  const operationalLayers = [{ id: 'countries', url: `${server}/World/MapServer` }]
  const response = await orluneUtils.createMap(
    { baseMap: { baseMapLayers: [{ id: 'ground', ...mapService('Light') }] }, operationalLayers },
    container,
    { mapOptions: { extent: new Extent(0, 40, 20, 55, 4326) } },
  )
  map = response.map
  await waitForAllLayers(response)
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
      ...options,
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

const shownLayers = () =>
  map.layerIds.map((id) => {
    const { url, _basemapGalleryLayerType: role } = map.getLayer(id) as Layer
    return `${url?.split('/').at(-2)} ${role ?? ''}`.trim()
  })

it('replaces the previous basemap with the selected one, whose layers go below and above all others', async () => {
  const { gallery, errors, changes } = await openGallery({
    Continents: [
      mapService('Dark', { opacity: 0 }),
      mapService('World', { visibleLayers: [2] }),
      mapService('World', { isReference: true }),
    ],
    Night: [mapService('Night')],
  })
  gallery.domNode.querySelector('a')!.click()
  await vi.waitUntil(() => map.layerIds.length === 4)
  expect(shownLayers()).toEqual(['Dark basemap', 'World basemap', 'World', 'World reference'])
  const [ground, countries] = map.layerIds.map((id) => map.getLayer(id)!)
  expect([ground!.opacity, countries!.opacity]).toEqual([0, 1])
  expect(countries).toMatchObject({ visibleLayers: [2] })
  await expect.poll(() => map.root.querySelectorAll('[data-reference="true"]').length).toBe(1)
  expect(gallery.domNode.querySelector('.corvaneBasemapGallerySelectedNode')!.id).toBe(
    'galleryNode_Continents',
  )

  // Of two quick selections, only the last one counts.
  await Promise.all([gallery.select('Continents'), gallery.select('Night')])
  expect(shownLayers()).toEqual(['Night basemap', 'World'])
  expect([changes(), errors]).toEqual([2, []])
})

it("keeps the map as it is, and says why, if a basemap can't be shown", async () => {
  const failingLayer = { url: `${services}/switch/error:500/server/rest/services/Dark/MapServer` }
  const { gallery, errors, changes } = await openGallery({
    gone: [failingLayer],
    bing: [{ type: 'BingMapsRoad' }],
    vector: [{ type: 'VectorTileLayer', styleUrl: 'style.json' }],
    empty: [],
    features: [{ url: `${server}/World/FeatureServer` }],
  })
  gallery.basemaps.push(new Basemap({ id: 'lost', itemId: 'nothing-there' } as BasemapOptions, gallery))
  const before = shownLayers()
  for (const id of ['gone', 'bing', 'vector', 'lost', 'empty', 'features']) await gallery.select(id)
  expect(shownLayers()).toEqual(before)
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
  const vectorLayer = (name: string, options = {}) => ({
    type: 'VectorTileLayer',
    styleUrl: `${styles}/${name}.json`,
    ...options,
  })
  config.defaults.bingMapsHost = new URL(services).host
  const { gallery, errors } = await openGallery(
    {
      Streets: [vectorLayer('ground'), vectorLayer('names', { isReference: true })],
      Road: [{ type: 'BingMapsRoad' }],
      Nameless: [vectorLayer('ground'), vectorLayer('gone', { isReference: true })],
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
  const { gallery } = await openGallery({
    states: [mapService('UnitedStatesOnly')],
    near: [mapService('Dark')],
  })
  const [states, near] = gallery.basemaps
  const extent = map.extent
  await gallery.select(near!.id)
  expect(map.extent).toBe(extent)
  const fullExtent = { xmin: -124, ymin: 32, xmax: -114, ymax: 42, spatialReference: { wkid: 4326 } }
  states!.layers![0]!.serviceInfoResponse = { mapName: 'West', layers: [], fullExtent }
  await gallery.select(states!.id)
  expect(map.extent.getCenter().getLongitude()).toBeCloseTo(-119, 0)
})

it('lists the basemaps of a portal by name, before those that were passed to it', async () => {
  const { gallery, errors } = await openGallery(
    { Own: [mapService('Dark')] },
    { showOrluneBasemaps: true, portalUrl: `${services}/portal` },
  )
  const titles = gallery.basemaps.map(({ title }) => title)
  expect(titles.pop()).toBe('Own')
  expect(titles.length).toBeGreaterThan(4)
  expect(titles).toEqual([...titles].sort())
  await gallery.select(gallery.basemaps.find(({ title }) => title === 'Countries')!.id)
  expect(shownLayers()[0]).toBe('Countries basemap')

  const emptyGallery = new BasemapGallery({
    map,
    basemapsGroup: { id: 'nobody' },
    portalUrl: `${services}/portal`,
  })
  galleries.push(emptyGallery)
  emptyGallery.on('error', (message) => errors.push(message))
  await vi.waitUntil(() => emptyGallery.loaded)
  expect(errors).toEqual(['corvane.controls.BasemapGallery: could not find group for basemaps.'])
})
