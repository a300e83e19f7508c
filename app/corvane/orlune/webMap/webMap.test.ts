import { afterEach, expect, inject, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type Popup from '../../controls/Popup'
import Extent from '../../geometry/Extent'
import Point from '../../geometry/Point'
import type FeatureLayer from '../../layers/FeatureLayer'
import GraphicsLayer from '../../layers/GraphicsLayer'
import type WebTiledLayer from '../../layers/WebTiledLayer'
import type WMSLayer from '../../layers/WMSLayer'
import type CorvaneMap from '../../map'
import orluneUtils, { type WebMapJSON } from '../utils'
import waitForAllLayers from '../waitForAllLayers.fixture'

const services = inject('services')
let map: CorvaneMap | undefined
afterEach(() => {
  map?.destroy()
  map?.container.remove()
  map = undefined
})

async function openWebMap(webMap: WebMapJSON | string) {
  const container = document.createElement('div')
  container.style.cssText = 'width: 800px; height: 600px'
  document.body.append(container)
  const response = await orluneUtils.createMap(webMap, container)
  map = response.map
  await waitForAllLayers(response)
  return response
}

const largeCitiesOnly = { layerDefinition: { definitionExpression: 'POPULATION > 1000000' } }
const note = {
  layerDefinition: {
    name: 'Notes',
    geometryType: 'corvaneGeometryPoint' as const,
    objectIdField: 'ID',
    fields: [{ name: 'ID', type: 'corvaneFieldTypeOID' }],
  },
  featureSet: { features: [{ geometry: { x: 10, y: 50 }, attributes: { ID: 1 } }] },
}

it('the map works without layers that fail, lists them, and adds them once they load', async () => {
  const { errors, itemInfo } = await openWebMap({
    baseMap: { baseMapLayers: [{ id: 'gone', url: `${services}/server/rest/services/Nowhere/MapServer` }] },
    operationalLayers: [
      { id: 'page', title: 'A page', url: `${services}/switch/html/server/rest/services/X/FeatureServer/0` },
      { id: 'notes', title: 'Notes', opacity: 0.5, featureCollection: { layers: [note] } },
      { id: 'odd', title: 'Odd', layerType: 'UnheardOf', url: 'data:,' },
    ],
  })
  expect(map!.loaded).toBe(true)
  expect(errors.map(({ id }) => id).sort()).toEqual(['gone', 'odd', 'page'])
  expect(map!._missingLayers()).toEqual(['gone', 'A page', 'Odd'])
  expect(map!.graphicsLayerIds).toEqual(['notes_0'])
  const notes = map!.getLayer('notes_0') as FeatureLayer
  expect([notes.opacity, notes.graphics.length, notes.title]).toEqual([0.5, 1, 'Notes'])
  const { baseMap, operationalLayers } = itemInfo.itemData
  expect(operationalLayers![1]!.featureCollection!.layers![0]!.layerObject).toBe(notes)

  baseMap!.baseMapLayers![0]!.url = `${services}/server/rest/services/Light/MapServer`
  operationalLayers![0]!.url = `${services}/server/rest/services/World/FeatureServer/0`
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => map!.graphicsLayerIds).toEqual(['page', 'notes_0'])
  await expect.poll(() => map!.layerIds).toEqual(['gone'])
  expect(errors.map(({ id }) => id)).toEqual(['odd'])
  expect(map!._missingLayers()).toEqual(['Odd'])
})

it('layers of all types are refreshed at the interval in the web map, while they are on the map', async () => {
  const traffic = { url: `${services}/server/rest/services/Transportation/Traffic/MapServer` }
  const towns = { url: `${services}/server/services/World/MapServer/WMSServer` }
  const layers = { traffic, towns, cities: { url: `${services}/server/rest/services/World/FeatureServer/0` } }
  const operationalLayers = Object.entries(layers).map(([id, entry]) => ({
    id,
    refreshInterval: 0.001,
    ...entry,
  }))
  await openWebMap({ operationalLayers })
  for (const id of Object.keys(layers)) {
    const layer = map!.getLayer(id)!
    const refresh = vi.spyOn(layer, 'refresh').mockReturnValue()
    await expect.poll(() => refresh.mock.calls.length, { message: id }).toBeGreaterThan(1)
    map!.removeLayer(layer)
    refresh.mockClear()
    await new Promise((resolve) => setTimeout(resolve, 150))
    expect(refresh).not.toHaveBeenCalled()
  }
})

it('layers in groups are shown without their group, and tiles follow their URL template', async () => {
  const notes = { id: 'notes', opacity: 0.5, featureCollection: { layers: [note] } }
  const tiles = {
    id: 'tiles',
    layerType: 'WebTiledLayer',
    templateUrl: 'https://localhost/{level}/{col}/{row}',
  }
  const group = {
    id: 'group',
    layerType: 'GroupLayer',
    opacity: 0.5,
    visibility: false,
    layers: [notes, tiles],
  }
  const { errors } = await openWebMap({ operationalLayers: [group as never] })
  const [inner, tiled] = ['notes_0', 'tiles'].map((id) => map!.getLayer(id)!)
  expect([errors, inner!.opacity, inner!.visible]).toEqual([[], 0.25, false])
  expect((tiled as WebTiledLayer).getTileUrl(1, 2, 3)).toBe('https://localhost/1/3/2')
})

it('the map adopts the levels of a basemap that loads late, and what it showed stays in view', async () => {
  const url = `${services}/server/rest/services/Nowhere/MapServer`
  const webMap = (wkid: number) => ({ baseMap: { baseMapLayers: [{ url }] }, spatialReference: { wkid } })
  const targetGeometry = { xmin: 2, ymin: 48, xmax: 3, ymax: 49, spatialReference: { wkid: 4326 } }
  await openWebMap({
    ...webMap(102100),
    spatialReference: undefined,
    initialState: { viewpoint: { targetGeometry } },
  })
  // Most basemaps have these levels and this coordinate system.
  expect([map!.getNumLevels(), map!.spatialReference.isWebMercator()]).toEqual([20, true])
  map!.destroy()

  const { itemInfo } = await openWebMap(webMap(4326))
  expect(map!.getNumLevels()).toBe(0)
  await map!.setExtent(new Extent(7, 46, 10, 48, 4326), true)
  const { extent } = map!
  const lods = [0.7, 0.07, 0.007, 0.0007].map((resolution, level) => ({
    level,
    resolution,
    scale: 4e8 * resolution,
  }))
  Object.assign(itemInfo.itemData.baseMap!.baseMapLayers![0]!, {
    layerType: 'WebTiledLayer',
    templateUrl: `${services}/{level}/{row}/{col}`,
    tileInfo: { origin: { x: -180, y: 90 }, spatialReference: { wkid: 4326 }, rows: 256, cols: 256, lods },
  })
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => map!.getResolution()).toBe(0.007)
  expect([map!.getNumLevels(), map!.getLevel(), map!.extent.contains(extent)]).toEqual([4, 2, true])
})

it("a basemap that loads late isn't added if another one has been selected", async () => {
  const url = `${services}/server/rest/services/Nowhere/MapServer`
  const { errors, itemInfo } = await openWebMap({ baseMap: { baseMapLayers: [{ id: 'gone', url }] } })
  const selected = new GraphicsLayer({ id: 'chosen' })
  selected._basemapGalleryLayerType = 'basemap'
  map!.addLayer(selected)
  itemInfo.itemData.baseMap!.baseMapLayers![0]!.url = `${services}/server/rest/services/Light/MapServer`
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => errors).toEqual([])
  expect(map!.layers).toEqual([selected])
})

it('a click opens a pop-up with the features of all layers at that location', async () => {
  const popupInfo = { title: '{NAME}', fieldInfos: [{ fieldName: 'NAME', label: 'Name' }] }
  const world = `${services}/server/rest/services/World`
  const { errors } = await openWebMap({
    baseMap: { baseMapLayers: [{ id: 'base', url: `${services}/server/rest/services/Light/MapServer` }] },
    operationalLayers: [
      { id: 'world', url: `${world}/MapServer`, visibleLayers: [1, 2], layers: [{ id: 2, popupInfo }] },
      { id: 'cities', url: `${world}/FeatureServer/0`, popupInfo, visibility: true, ...largeCitiesOnly },
    ],
    initialState: {
      viewpoint: {
        targetGeometry: { xmin: 2, ymin: 48.5, xmax: 2.7, ymax: 49.2, spatialReference: { wkid: 4326 } },
      },
    },
  })
  expect(errors).toEqual([])
  expect(map!.layerIds).toEqual(['base', 'world'])
  const cities = map!.getLayer('cities') as FeatureLayer
  await expect.poll(() => cities.graphics.length).toBeGreaterThan(0)
  const popup = map!.infoWindow as Popup
  const surface = map!.root.querySelector('.corvane-map-surface')!
  const paris = new Point(2.3488, 48.85341)
  await userEvent.click(surface, { position: map!.toScreen(paris) })
  await expect.poll(() => popup.isShowing).toBe(true)
  expect(popup.domNode.querySelector('.corvanePopupTitle')!.textContent).toBe('Paris')
  await expect.poll(() => popup.deferreds).toBeNull()
  const country = popup.features!.at(-1)!
  expect(country.getTitle()).toBe('France')
  // The feature refers to its layer, because actions on it need that.
  expect(country.getLayer()).toMatchObject({ id: 'world_2', displayField: 'NAME' })
})

it('a web map without a basemap keeps its own coordinate system', async () => {
  const url = `${services}/server/services/World/MapServer/WMSServer`
  const layers = [
    { id: 0, name: '2' },
    { id: 1, name: '0' },
  ]
  const { errors } = await openWebMap({
    spatialReference: { wkid: 25832 },
    operationalLayers: [{ id: 'wms', layerType: 'WMS', url, layers }],
    initialState: {
      viewpoint: {
        targetGeometry: { xmin: 8, ymin: 49, xmax: 10, ymax: 51, spatialReference: { wkid: 4326 } },
      },
    },
  })
  expect(errors).toEqual([])
  expect(map!.spatialReference.wkid).toBe(25832)
  expect(map!.extent.getCenter().x).toBeCloseTo(500_000, -4)
  const layer = map!.getLayer('wms') as WMSLayer
  expect(layer.visibleLayers).toEqual(['2', '0'])
  await expect.poll(() => map!.updating).toBe(false)
  expect(layer.drawingError).toBeNull()
})

it('a WMS basemap shows the listed layers, or all if the service has none of them', async () => {
  const url = `${services}/server/services/World/MapServer/WMSServer`
  const baseMapLayers = [[1], [7]].map((visibleLayers) => ({ type: 'WMS', url, visibleLayers }))
  await openWebMap({ baseMap: { baseMapLayers } })
  const visibleLayers = map!.layers.map((layer) => (layer as WMSLayer).visibleLayers)
  expect(visibleLayers).toEqual([['1'], ['2', '1', '0']])
})

it('the map has loaded when it is returned, even if its center needs a coordinate system that has to load first', async () => {
  const container = document.createElement('div')
  // This system still has to load, because it needs a datum shift grid.
  const center = new Point(3_500_000, 5_800_000, 31467)
  const response = await orluneUtils.createMap({ operationalLayers: [] }, container, {
    mapOptions: { center },
  })
  map = response.map
  expect(map.loaded).toBe(true)
  expect(map.extent.getCenter().getLongitude()).toBeCloseTo(9, 1)
})

it("an error for a missing item has the portal's message", async () => {
  orluneUtils.orluneUrl = `${services}/portal/sharing/rest/content/items/`
  await expect(openWebMap('0123456789abcdef0123456789abcdef')).rejects.toThrow(/exist|access/i)
})
