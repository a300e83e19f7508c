import '../testPage'
import config from 'corvane/config'
import type Extent from 'corvane/geometry/Extent'
import Point from 'corvane/geometry/Point'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import LayerDrawingOptions from 'corvane/layers/LayerDrawingOptions'
import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import type StreamLayer from 'corvane/layers/StreamLayer'
import type CorvaneMap from 'corvane/map'
import orluneUtils, { type WebMapJSON } from 'corvane/orlune/utils'
import waitForAllLayers from 'corvane/orlune/waitForAllLayers.fixture'
import { fromJson as rendererFromJson } from 'corvane/renderers/jsonUtils'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import { afterEach, expect, inject, it, vi } from 'vitest'
import type { AppConfig } from '../AppConfig'
import AppStateManager from '../AppStateManager'
import LayerInfos, { type LayerReference } from './LayerInfos'

const services = inject('services')
const server = `${services}/server/rest/services`
orluneUtils.orluneUrl = `${services}/portal/sharing/rest/content/items/`
config.defaults.geoRSSService = `${services}/portal/sharing/rest/rss`

const maps: CorvaneMap[] = []
afterEach(() => {
  vi.restoreAllMocks()
  for (const map of maps.splice(0)) {
    map.destroy()
    map.container.remove()
  }
})

async function open(webMap: WebMapJSON | string) {
  const container = document.createElement('div')
  container.style.cssText = 'width: 800px; height: 600px'
  document.body.append(container)
  const response = await orluneUtils.createMap(webMap, container)
  await waitForAllLayers(response)
  const { map, itemInfo, errors } = response
  maps.push(map)
  map.itemInfo = itemInfo
  return { map, errors, model: await LayerInfos.getInstance(map, itemInfo) }
}

const base = { baseMap: { baseMapLayers: [{ id: 'base', url: `${server}/Light/MapServer` }] } }
const titles = (model: LayerInfos) => model.getLayerInfoArray().map(({ title }) => title)
const byId = (model: LayerInfos, id: string) => model.getLayerInfoById(id)!

it('knows the type, extent, legend, and layer object of every kind of layer', async () => {
  const { map, model } = await open('every-kind')
  // On a busy computer, some layers load late.
  await expect.poll(() => titles(model).length).toBe(10)
  const buses = map.getLayer('buses') as StreamLayer
  await expect.poll(() => buses.getLatestObservations().length).toBe(24)
  expect(titles(model)).toEqual([
    ...['Buses', 'Citizen Requests', 'Sketch', 'Bicycle Counts', 'Events', 'National Parks'],
    ...['States', 'Population', 'Land and Buildings', 'Atlas'],
  ])

  const summaries: Record<string, string> = {}
  const all = [...model.getTableInfoArray()]
  model.traversal((info) => {
    all.push(info)
  })
  for (const info of all) {
    const [type, layer, extent] = await Promise.all([
      info.getLayerType(),
      info.getLayerObject(),
      info.getExtent(),
    ])
    expect(layer, info.id).toBeTruthy()
    const mapExtent = (extent as Extent[] | null | undefined)?.[0]
    if (mapExtent) expect(mapExtent.spatialReference.isWebMercator(), info.id).toBe(true)
    const legend = info.createLegendsNode()
    if (!info.isTable && !info.noLegend && info.isLeaf()) {
      info.drawLegends(legend)
      const symbols = '.corvaneLegendSymbol > *, .legend-symbol > img, .legend-div-image'
      await expect.poll(() => !!legend.querySelector(symbols), { message: info.id }).toBe(true)
    }
    summaries[info.id] = `${type}${info.isVisible() ? ' on' : ''}${mapExtent ? ' extent' : ''}`
  }
  const featureLayer = 'FeatureLayer on extent'
  expect(summaries).toEqual({
    comments: 'Table',
    buses: 'StreamLayer on extent',
    counts: 'CSVLayer on extent',
    requests: featureLayer,
    sketch: 'FeatureCollection on extent',
    sketch_0: featureLayer,
    sketch_1: featureLayer,
    sketch_2: featureLayer,
    events: 'GeoRSSLayer on extent',
    events_0: featureLayer,
    events_1: featureLayer,
    events_2: featureLayer,
    parks: 'KMLLayer on extent',
    parks_point: featureLayer,
    parks_polyline: featureLayer,
    parks_polygon: featureLayer,
    states: 'WMSLayer on extent',
    states_0: 'WMSLayer on',
    states_1: 'WMSLayer',
    population: 'OrluneImageServiceLayer extent',
    land: 'OrluneDynamicMapServiceLayer on extent',
    land_0: 'GroupLayer',
    land_2: 'GroupLayer on',
    land_1: 'FeatureLayer extent',
    land_3: 'FeatureLayer extent',
    land_4: featureLayer,
    land_5: 'GroupLayer on',
    land_6: 'FeatureLayer extent',
    land_7: featureLayer,
    atlas: 'OrluneTiledMapServiceLayer on extent',
    atlas_0: 'GroupLayer on',
    atlas_1: 'FeatureLayer',
    atlas_2: 'FeatureLayer',
  })
  expect(byId(model, 'land_7').getShowLegendOfWebmap()).toBe(false)
  expect(byId(model, 'atlas_1').isShowInMap()).toBe(true)
  // The web map doesn't configure this pop-up, but the feed does.
  expect(byId(model, 'events_0').getInfoTemplate()).toBeTruthy()
  expect(await byId(model, 'buses').getSupportTableInfo()).toMatchObject({ otherReasonCanNotSupport: false })
  expect(await byId(model, 'population').getSupportTableInfo()).toMatchObject({ isSupportedLayer: false })
  const related = await byId(model, 'requests').getRelatedTableInfoArray()
  expect(related.map(({ id }) => id)).toEqual(['comments'])
})

it('finds a layer by its ID, title, or URL', async () => {
  const { model } = await open('control-room')
  const traffic = `${server}/Transportation/Traffic/MapServer`
  const findIds = (reference: LayerReference) => model.findAll(reference).map(({ id }) => id)
  expect(findIds({ id: 'traffic_1' })).toEqual(['traffic_1'])
  // A collection with one layer is listed as that layer.
  expect(findIds({ id: 'crews' })).toEqual(['crews_0'])
  expect(findIds({ title: 'citizen requests' })).toEqual(['requests'])
  expect(findIds({ url: traffic.toUpperCase().replace('HTTP:', 'https:') })).toEqual(['traffic'])
  expect(findIds({ url: `${traffic}/`, layerId: '0' })).toEqual(['traffic_0'])
  expect(findIds({ id: 'gone', title: 'Buses' })).toEqual(['buses'])
  // If a layer's service doesn't respond, another layer with the same title isn't used instead.
  model._operLayers.push({ id: 'silent', title: 'Buses' })
  expect(findIds({ id: 'silent', title: 'Buses' })).toEqual([])
  expect([model.find({}), model.find({ id: '', title: null })]).toEqual([null, null])
})

it('if several layers have the same URL, returns the one with the given title or none', async () => {
  const layer = (id: string, title: string, number: number) => ({
    ...{ id, title, layerType: 'OrluneFeatureLayer' },
    url: `${server}/World/MapServer/${number}`,
  })
  const operationalLayers = [
    layer('small', 'Towns', 0),
    layer('large', 'Cities', 0),
    layer('lands', 'Lands', 2),
  ]
  const { model } = await open({ ...base, operationalLayers })
  const findAt = (number: number, title: string) => model.findAt(`${server}/World/MapServer/${number}`, title)
  expect([findAt(0, 'Towns')?.id, findAt(0, 'Cities')?.id, findAt(0, 'People')]).toEqual([
    ...['small', 'large', undefined],
  ])
  expect(findAt(2, 'People')?.id).toBe('lands')
})

it('finds the layer that settings were stored for, even on another map', async () => {
  const { model } = await open('control-room')
  const url = `${server}/Transportation/Traffic/MapServer/1`
  const { title } = byId(model, 'traffic_1')
  for (const [stored, expected] of [
    [{ id: 'traffic_1' }, 'traffic_1'],
    [{ id: 'traffic_1', title: 'Renamed', url }, 'traffic_1'],
    [{ id: 'traffic_1', title, url: 'https://moved.example/MapServer/1' }, 'traffic_1'],
    [{ id: 'traffic_1', title: 'Houses', url: 'https://other.example/MapServer/1' }, undefined],
    [{ id: 'elsewhere', title, url }, 'traffic_1'],
    [{ id: 'elsewhere', title: 'Renamed', url }, undefined],
    [{ title }, 'traffic_1'],
  ] as [LayerReference, string | undefined][])
    expect(model.findStored(stored)?.id, JSON.stringify(stored)).toBe(expected)
})

it('keeps the check boxes of sublayers in sync with what the service draws', async () => {
  const url = `${server}/Planning/LandAndBuildings/MapServer`
  const { map, model } = await open({
    ...base,
    operationalLayers: [{ id: 'land', url, visibleLayers: [4, 7] }],
  })
  const service = map.getLayer('land') as OrluneDynamicMapServiceLayer
  const getCheckedIds = () => [0, 1, 2, 3, 4, 5, 6, 7].filter((id) => byId(model, `land_${id}`).isVisible())
  const setSpy = vi.spyOn(service, 'setVisibleLayers')
  const changed = vi.fn()
  model.on('layerInfosIsVisibleChanged', changed)
  expect(getCheckedIds()).toEqual([2, 4, 5, 7])

  // Lists set by other code: a layer, a group, a layer that doesn't exist, and none.
  for (const [list, boxes, leaves] of [
    [[1], [0, 1], [1]],
    [[2], [2, 3, 4], [3, 4]],
    [[6, 99], [5, 6], [6]],
    [[-1], [], []],
    [
      [3, 4, 6],
      [2, 3, 4, 5, 6],
      [3, 4, 6],
    ],
  ]) {
    changed.mockClear()
    service.setVisibleLayers(list!)
    expect(getCheckedIds()).toEqual(boxes)
    expect(service.visibleLayers).toEqual([-1, -1, -1, ...leaves!])
    expect(changed).toHaveBeenCalledTimes(1)
  }

  byId(model, 'land_2').setTopLayerVisible(false)
  expect(service.visibleLayers).toEqual([-1, -1, -1, 6])
  expect(getCheckedIds()).toEqual([3, 4, 5, 6])
  expect(byId(model, 'land_3').isShowInMap()).toBe(false)
  // Selecting a check box that is already selected changes nothing.
  byId(model, 'land_3').setTopLayerVisible(true)
  expect(service.visibleLayers).toEqual([-1, -1, -1, 6])
  byId(model, 'land_3').setTopLayerVisible(false)
  byId(model, 'land_2').setTopLayerVisible(true)
  expect(service.visibleLayers).toEqual([-1, -1, -1, 6, 4])
  expect(setSpy.mock.calls.length).toBeLessThan(20)
})

it("draws a sublayer's legend according to the service's drawing options", async () => {
  const { map, model } = await open('every-kind')
  const service = map.getLayer('land') as OrluneDynamicMapServiceLayer
  const labels = async () => {
    const node = document.createElement('div')
    byId(model, 'land_6').drawLegends(node)
    await expect.poll(() => node.querySelector('.corvaneLegendLayer')).toBeTruthy()
    return [...node.querySelectorAll('.corvaneLegendLabel')].map(({ textContent }) => textContent)
  }
  const before = await labels()
  const options = new LayerDrawingOptions()
  const symbol = { type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [255, 0, 0, 255] }
  options.renderer = rendererFromJson({ type: 'simple', label: 'All in red', symbol })
  const all: LayerDrawingOptions[] = []
  all[6] = options
  service.setLayerDrawingOptions(all)
  expect(await labels()).toEqual(['All in red'])
  service.setLayerDrawingOptions(null)
  expect(await labels()).toEqual(before)
})

it("keeps a sublayer's pop-up off until it is turned on again", async () => {
  const { map, model } = await open('every-kind')
  const service = map.getLayer('land') as OrluneDynamicMapServiceLayer
  const templates = () => Object.keys(service.infoTemplates ?? {})
  const parcels = byId(model, 'land_6')
  const template = parcels.getInfoTemplate()
  expect([templates(), !!template]).toEqual([['6'], true])
  parcels.disablePopup()
  expect([templates(), parcels.getInfoTemplate()]).toEqual([[], null])
  expect(await parcels.loadInfoTemplate()).toBe(template)
  const zoning = await byId(model, 'land_7').loadInfoTemplate()
  byId(model, 'land_7').enablePopup()
  expect(templates()).toEqual(['7'])
  service.setInfoTemplates({ 6: { infoTemplate: template! }, 7: { infoTemplate: zoning! } })
  expect(templates()).toEqual(['7'])
  parcels.enablePopup()
  expect(service.infoTemplates![6]!.infoTemplate).toBe(template)

  const events = byId(model, 'events_0')
  const originalTemplate = events.getInfoTemplate()
  events.disablePopup()
  expect(events.getInfoTemplate()).toBeNull()
  events.enablePopup()
  await expect.poll(() => events.getInfoTemplate()).toBe(originalTemplate)
})

it("moves layers within each of the map's two stacks, and collections as a whole", async () => {
  const { map, model } = await open('every-kind')
  const getDrawingOrder = () => {
    const engineLayers = [...map.engineMap.getLayers().getArray()]
    engineLayers.sort((a, b) => (b.getZIndex() ?? 0) - (a.getZIndex() ?? 0))
    const ids = [...map.layerIds, ...map.graphicsLayerIds]
    return engineLayers.flatMap((layer) => ids.find((id) => map.getLayer(id)!.engineLayer === layer) ?? [])
  }
  const getStackEnds = () => model.getLayerInfoArray().filter(({ isFirst, isLast }) => isFirst || isLast)
  expect(getStackEnds().map(({ id }) => id)).toEqual(['buses', 'parks', 'states', 'atlas'])

  expect(model.moveUpLayer('sketch')).toBe('requests')
  expect(getDrawingOrder().slice(0, 5)).toEqual(['buses', 'sketch_2', 'sketch_1', 'sketch_0', 'requests'])
  expect(model.moveDownLayer('buses')).toBe('sketch')
  expect(getDrawingOrder().slice(0, 5)).toEqual(['sketch_2', 'sketch_1', 'sketch_0', 'buses', 'requests'])
  expect(model.moveDownLayer('states')).toBe('population')
  expect(
    getDrawingOrder()
      .filter((id) => map.layerIds.includes(id) && id !== 'parks' && id !== 'events')
      .slice(0, 2),
  ).toEqual(['population', 'states'])
  const before = titles(model)
  model.update()
  expect(titles(model)).toEqual(before)
  for (const [move, id] of [
    ['moveUpLayer', 'sketch'],
    ['moveDownLayer', 'atlas'],
    ['moveUpLayer', 'population'],
    ['moveUpLayer', 'unheard of'],
  ] as const)
    expect(model[move](id)).toBeNull()
  expect(titles(model)).toEqual(before)
})

it('lists layers that widgets add, and removes those that are gone', async () => {
  const { map, model } = await open({ ...base, operationalLayers: [] })
  const log: string[] = []
  model.on('layerInfosChanged', (info, changeType, changedInfo) =>
    log.push(`${changeType} ${info?.id} ${changedInfo?.id}`),
  )
  model.on('updated', () => log.push('updated'))
  const layers = [0, 1].map(() => new GraphicsLayer())
  model.addFeatureCollection(layers, 'My Drawing')
  model.addFeatureCollection([new GraphicsLayer(), new GraphicsLayer()], 'My Drawing')
  expect(titles(model)).toEqual(['My Drawing', 'My Drawing'])
  expect(new Set(model.getLayerInfoArray().map(({ id }) => id)).size).toBe(2)
  expect(model.traversalLayerInfosOfWebmap(() => true)).toBe(false)
  map.addLayer(new GraphicsLayer())

  const cities = new FeatureLayer(`${server}/World/FeatureServer/0`, { id: 'cities', mode: 2 })
  map.addLayer(cities)
  expect(titles(model)).not.toContain('Cities')
  await expect.poll(() => titles(model)).toContain('Cities')
  map.removeLayer(cities)
  expect(titles(model)).not.toContain('Cities')
  expect(log.slice(0, 3)).toEqual([
    'added My_Drawing My_Drawing_0',
    'added My_Drawing My_Drawing_1',
    'updated',
  ])
  expect(log.slice(6)).toEqual(['added cities cities', 'removed cities cities'])
  map.removeLayer(layers[0]!)
  map.removeLayer(layers[1]!)
  expect(titles(model)).toEqual(['My Drawing'])
})

it('lists tables that widgets find or create', async () => {
  const { model } = await open({ ...base, operationalLayers: [] })
  const onChange = vi.fn()
  model.on('tableInfosChanged', onChange)
  const fields = [
    { name: 'OBJECTID', type: 'corvaneFieldTypeOID' },
    { name: 'NAME', type: 'corvaneFieldTypeString' },
  ]
  const features = [{ attributes: { OBJECTID: 1, NAME: 'Oslo' } }]
  const featureCollectionData = { layerDefinition: { fields }, featureSet: { fields, features } }
  model.addTable({ featureCollectionData, title: 'Result' })
  const url = `${services}/demo/server/rest/services/CitizenRequests/FeatureServer/1`
  model.addTable({ url, title: 'Result', options: { outFields: ['*'] } })
  const infos = model.getTableInfoArray()
  expect(onChange.mock.calls).toEqual([
    [[infos[0]], 'added'],
    [[infos[1]], 'added'],
  ])
  expect(new Set(infos.map(({ id }) => id)).size).toBe(2)
  const layers = (await Promise.all(infos.map((info) => info.getLayerObject()))) as FeatureLayer[]
  expect(layers[0]!.graphics[0]!.attributes['NAME']).toBe('Oslo')
  expect(layers[1]!.fields.length).toBeGreaterThan(2)
  for (const info of infos)
    expect(await info.getSupportTableInfo()).toMatchObject({ layerType: 'Table', isSupportQuery: true })
})

it('a layer that loads late gets its settings from the web map and the restored state', async () => {
  const url = `${server}/World/MapServer`
  // An empty collection of notes isn't listed.
  const { map, model } = await open({ ...base, operationalLayers: [{ id: 'notes', featureCollection: {} }] })
  const { itemData } = map.itemInfo as { itemData: WebMapJSON }
  itemData.operationalLayers!.push({ id: 'world', title: 'The World', url, visibleLayers: [0, 2] })
  model.restoreState({ layerOptions: { world_2: { visible: true } } })
  expect(titles(model)).toEqual([])
  const layer = new OrluneDynamicMapServiceLayer(url, { id: 'world' })
  map.addLayer(layer)
  await expect.poll(() => titles(model)).toEqual(['The World'])
  expect(layer.visibleLayers).toEqual([-1, -1, -1, 2])
})

it('restores exactly what the map showed', async () => {
  const state = AppStateManager.getInstance({ id: 'layer-model-test' })
  state.setRawAppConfig({ map: { itemId: 'every-kind' } } as AppConfig)
  const first = await open('every-kind')
  const hidden = [
    'land_2',
    'land_7',
    'sketch',
    'sketch_1',
    'events',
    'parks_polygon',
    'parks_polyline',
    'parks_point',
    'states_0',
    'atlas',
    'requests',
  ]
  for (const id of hidden) byId(first.model, id).setTopLayerVisible(false)
  for (const id of ['land_1', 'population']) byId(first.model, id).setTopLayerVisible(true)
  await first.map.centerAt(new Point(10, 50))
  const captureState = ({ map, model }: { map: CorvaneMap; model: LayerInfos }) => {
    const infos: string[] = []
    model.traversal((info) => {
      infos.push(`${info.id} ${info.isVisible()} ${info.isShowInMap()}`)
    })
    const layers = [...map.layerIds, ...map.graphicsLayerIds].map((id) => {
      const layer = map.getLayer(id)!
      const { visibleLayers = [] } = layer as { visibleLayers?: unknown[] }
      return `${id} ${layer.suspended} ${visibleLayers.filter((part) => part !== -1).sort()}`
    })
    return { infos, layers: layers.filter((text) => !text.startsWith('base')) }
  }
  const expected = captureState(first)
  state.savePfbAppState(first.map, first.model)
  first.map.destroy()

  const second = await open('every-kind')
  expect(captureState(second)).not.toEqual(expected)
  const { extent, layers } = await state.getPfbAppState()
  second.model.restoreState({ layerOptions: layers })
  expect(captureState(second)).toEqual(expected)
  // An empty state, as when a link to a location was opened, changes nothing.
  second.model.restoreState({ layerOptions: {} })
  expect(captureState(second)).toEqual(expected)
  expect(extent!.getCenter().getLongitude()).toBeCloseTo(10, 3)
  // When the hidden collection is shown, so are its layers, except the one that was hidden separately.
  byId(second.model, 'sketch').setTopLayerVisible(true)
  const isVisible = (id: string) => second.map.getLayer(id)!.visible
  expect(['sketch_0', 'sketch_1', 'sketch_2'].map(isVisible)).toEqual([true, false, true])
})

it('requests a description once, and again after a failure', async () => {
  const url = `${server}/World/MapServer`
  const { model } = await open({ ...base, operationalLayers: [{ id: 'world', url }] })
  const error = vi.spyOn(console, 'error').mockReturnValue()
  const requests: string[] = []
  const realFetch = globalThis.fetch
  vi.spyOn(globalThis, 'fetch').mockImplementation((input, init) => {
    const requestUrl = String(input instanceof Request ? input.url : input)
    if (!/World\/MapServer\/(layers|\d)/.test(requestUrl)) return realFetch(input, init)
    return requests.push(requestUrl) === 1 ? Promise.reject(new TypeError('gone')) : realFetch(input, init)
  })
  const objects = () => Promise.all([0, 1, 2, 2].map((id) => byId(model, `world_${id}`).getLayerObject()))
  expect(await objects()).toEqual([null, null, null, null])
  expect(error).toHaveBeenCalled()
  const [cities, , countries, again] = await objects()
  expect(countries).toBe(again)
  expect([cities!.name, cities!.id]).toEqual(['Cities', 'world_0'])
  expect(requests.length).toBe(2)
})

it('the attributes of a sublayer have the same names as its fields, even if the service returns them in a different case', async () => {
  const url = `${server}/Registers/MapServer`
  const { model } = await open({ ...base, operationalLayers: [{ id: 'registers', url }] })
  const layer = (await byId(model, 'registers_3').getLayerObject()) as FeatureLayer
  const task = new QueryTask(layer.url!)
  const { features } = await task.execute(new Query({ where: 'OBJECTID = 1', outFields: ['*'] }))
  expect(Object.keys(features[0]!.attributes)).toEqual(layer.fields.map(({ name }) => name))
})

it("returns null each time for a table that can't be read", async () => {
  const table = (id: string, root: string) => ({
    id,
    url: `${root}/demo/server/rest/services/CitizenRequests/FeatureServer/1`,
  })
  const tables = [table('sound', services), table('broken', `${services}/switch/error:500`)]
  const { model } = await open({ ...base, operationalLayers: [], tables })
  const read = () => Promise.all(model.getTableInfoArray().map((info) => info.getLayerObject()))
  const [working, broken] = await read()
  expect([working!.id, broken]).toEqual(['sound', null])
  expect(await read()).toEqual([working, null])
})

it('lists two hundred layers in less than 100 ms', async () => {
  performance.clearResourceTimings()
  performance.setResourceTimingBufferSize(5000)
  const { map } = await open('many-layers')
  const requests = performance.getEntriesByType('resource').map(({ name }) => name)
  expect(requests.filter((name) => /World\/FeatureServer\/2\?f=json$/.test(name)).length).toBe(1)
  // Take the fastest of ten runs, because other tests run at the same time.
  const times = Array.from({ length: 10 }, () => {
    const start = performance.now()
    expect(new LayerInfos(map, map.itemInfo).getLayerInfoArray().length).toBeGreaterThan(150)
    return performance.now() - start
  })
  expect(Math.min(...times)).toBeLessThan(100)
})

it("requesting the model of a destroyed map doesn't affect the current one", async () => {
  const first = await open({ ...base, operationalLayers: [] })
  first.map.destroy()
  const second = await open({ ...base, operationalLayers: [] })
  await LayerInfos.getInstance(first.map, first.map.itemInfo)
  second.model.addFeatureCollection([new GraphicsLayer(), new GraphicsLayer()], 'Sketch')
  expect(second.model.getLayerInfoArray()[0]!.map).toBe(second.map)
  expect(await LayerInfos.getInstance(second.map, second.map.itemInfo)).toBe(second.model)
})
