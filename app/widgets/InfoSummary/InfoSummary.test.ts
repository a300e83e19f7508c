import Extent from 'corvane/geometry/Extent'
import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import type StreamLayer from 'corvane/layers/StreamLayer'
import type CorvaneMap from 'corvane/map'
import orluneUtils, { type WebMapResponse } from 'corvane/orlune/utils'
import type { AppConfig } from 'kesto/AppConfig'
import AppStateManager from 'kesto/AppStateManager'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import control from '../../configs/control.json'
import openWidget from '../openWidget.fixture'
import type InfoSummaryConfig from './InfoSummaryConfig'
import type { LayerRecord } from './InfoSummaryConfig'
import drawConfigured from './js/drawConfigured'
import findSource from './js/findSource'
import type Widget from './Widget'

const stored = control.widgetPool.widgets[0]!.config as unknown as InfoSummaryConfig
const services = inject('services')
const getRecord = (id: string) => structuredClone(stored.layerInfos!.find((record) => record.id === id)!)

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

async function open(layerInfos: LayerRecord[], options: object = {}, map?: CorvaneMap): Promise<Widget> {
  return openWidget<Widget>('InfoSummary', {
    map: map ?? (await openWebMap('control-room')),
    config: { ...structuredClone(stored), layerInfos, refreshEnabled: false, ...options },
  })
}

const findCountNode = (id: string) => document.querySelector(`[id^="recNum_${id}"]`)
const getCounts = (...ids: string[]) =>
  ids.map((id) => (findCountNode(id)?.ariaBusy === 'false' ? findCountNode(id)!.textContent : 'busy'))

async function queryCount({ extent }: CorvaneMap, layer: string, where = '1=1'): Promise<string> {
  const query = { where, geometry: JSON.stringify(extent.toJson()), geometryType: 'corvaneGeometryEnvelope' }
  const content = new URLSearchParams({ ...query, returnCountOnly: 'true', f: 'json' })
  const { count } = await (await fetch(`${services}${layer}/query?${content}`)).json()
  return count.toLocaleString('en')
}

const requestsPath = '/demo/server/rest/services/CitizenRequests/FeatureServer/0'
const trafficPath = '/server/rest/services/Transportation/Traffic/MapServer'

test('the counts match what the map shows, after any series of pans and filters', async () => {
  const map = await openWebMap('control-room')
  const layer = map.getLayer('requests') as FeatureLayer
  // Other tests add requests at the same time, but the first ones stay.
  const openClause = "OBJECTID <= 400 AND STATUS <> 'done'"
  layer.setDefinitionExpression(openClause)
  await open(stored.layerInfos!, {}, map)
  const queryExpectedCounts = async (where: string) =>
    Promise.all([
      queryCount(map, requestsPath, where),
      queryCount(map, `${trafficPath}/1`),
      queryCount(map, `${trafficPath}/0`),
    ])
  const getShownCounts = () => getCounts('requests', 'traffic_1', 'traffic_0')
  const first = await queryExpectedCounts(openClause)
  await vi.waitFor(() => expect(getShownCounts()).toEqual(first))
  // Each pan starts while the previous one is still in progress.
  await Promise.all([map.panBy(0.4, 0), map.panBy(0, 0.03), map.panBy(-0.6, 0.2)])
  await vi.waitFor(async () => expect(getShownCounts()).toEqual(await queryExpectedCounts(openClause)))
  expect(getShownCounts()).not.toEqual(first)
  const newClause = "OBJECTID <= 400 AND STATUS = 'new'"
  layer.setDefinitionExpression(newClause)
  await vi.waitFor(async () => expect(getShownCounts()).toEqual(await queryExpectedCounts(newClause)))
})

test('closing the panel restores layers, sublayers, and symbols', async () => {
  const map = await openWebMap('control-room')
  await LayerInfos.getInstance(map, map.itemInfo)
  const service = map.getLayer('traffic') as OrluneDynamicMapServiceLayer
  const crews = map.getLayer('crews_0') as FeatureLayer
  service.setVisibleLayers([0])
  crews.hide()
  const getState = () =>
    JSON.stringify(
      map.layers.map((layer) => [
        ...[layer.id, layer.visible, (layer as FeatureLayer).renderer?.toJson()],
        (layer as typeof service).layerDrawingOptions,
        (layer as typeof service).visibleLayers?.filter((id) => id >= 0),
      ]),
    )
  const layersBefore = getState()
  const symbol = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [0, 255, 0, 255], width: 4 }
  const makeGreen = (record: LayerRecord) => ({
    ...record,
    symbolData: { symbolType: 'CorvaneSymbol' as const, symbol },
  })
  const records = [getRecord('traffic_1'), getRecord('traffic_0'), getRecord('crews')].map(makeGreen)
  const widget = await open([...records, getRecord('requests')], {}, map)
  await vi.waitFor(() => expect(widget.layerList).toHaveLength(4))
  expect(service.visibleLayers.filter((id) => id >= 0)).toEqual([0, 1])
  expect(service.layerDrawingOptions?.filter(Boolean)).toHaveLength(2)
  expect([crews.visible, map.getLayer('requests')!.visible]).toEqual([true, false])
  const clusters = map.layers.find(({ id }) => id.startsWith('requests_'))!
  await userEvent.click(page.getByRole('button', { name: 'Collisions in 2025' }))
  expect(service.visibleLayers.filter((id) => id >= 0)).toEqual([1])
  // The panel must not undo the changes of other tools.
  map.getLayer('buses')!.hide()
  for (let i = 0; i < 3; i++) {
    widget.setState('closed')
    widget.onClose()
    expect(clusters.visible).toBe(false)
    map.removeLayer(clusters)
    map.getLayer('buses')!.show()
    expect(getState()).toBe(layersBefore)
    map.addLayer(clusters)
    widget.setState('opened')
    widget.onOpen()
  }
})

test('if two panels change a layer’s symbol, closing them in any order restores it', async () => {
  const map = await openWebMap('control-room')
  const model = await LayerInfos.getInstance(map, map.itemInfo)
  const layer = map.getLayer('requests') as FeatureLayer
  const before = layer.renderer
  const record = getRecord('requests')
  record.symbolData!.symbolType = 'CorvaneSymbol'
  const source = findSource(model, record)!
  const [first, second] = [drawConfigured(source, record)!, drawConfigured(source, record)!]
  const last = layer.renderer
  first.remove()
  expect(layer.renderer).toBe(last)
  second.remove()
  expect(layer.renderer).toBe(before)
  map.destroy()
})

test('the application stores the visibility that layers had before the panel opened', async () => {
  const state = AppStateManager.getInstance({ id: 'panel-test' })
  state.setRawAppConfig({ map: { itemId: 'control-room' } } as AppConfig)
  const map = await openWebMap('control-room')
  await LayerInfos.getInstance(map, map.itemInfo)
  const traffic = map.getLayer('traffic') as OrluneDynamicMapServiceLayer
  traffic.setVisibleLayers([0])
  const widget = await open([getRecord('requests'), getRecord('traffic_1'), getRecord('traffic_0')], {}, map)
  await vi.waitFor(() => expect(map.getLayer('requests')!.visible).toBe(false))
  const getStoredVisibility = async () => {
    state.savePfbAppState(map, await LayerInfos.getInstance(map, map.itemInfo))
    const { layers } = await state.getPfbAppState()
    return ['requests', 'traffic_0', 'traffic_1'].map((id) => layers![id]!.visible)
  }
  expect(await getStoredVisibility()).toEqual([true, true, false])
  widget.onClose()
  map.getLayer('requests')!.hide()
  expect(await getStoredVisibility()).toEqual([false, true, false])
})

test('a feature collection is requested once, and each of its layers gets its own features', async () => {
  const collection = (...counts: number[]) => ({
    layers: counts.map((count) => ({
      layerDefinition: { name: 'Places', geometryType: 'corvaneGeometryPoint', objectIdField: 'OBJECTID' },
      featureSet: {
        features: Array.from({ length: count }, (_, index) => ({
          attributes: { OBJECTID: index },
          geometry: { x: index, y: 0, spatialReference: { wkid: 4326 } },
        })),
      },
    })),
  })
  const items: Record<string, object> = { a: collection(1, 2), b: collection(3) }
  const entry = (id: string) => ({ id, title: id, itemId: id, featureCollection: structuredClone(items[id]) })
  const map = await openWebMap({ operationalLayers: [entry('a'), entry('b')], baseMap: {} })
  await map.setExtent(new Extent(-5, -5, 25, 5, 4326), true)
  const getItem = vi
    .spyOn(orluneUtils, 'getItem')
    .mockImplementation(async (id) => ({ item: {}, itemData: items[id] }) as never)
  const createRecord = (id: string, parentLayerID?: string) =>
    ({ id, parentLayerID, layer: id, label: id, refresh: true }) as LayerRecord
  const records = [createRecord('a_0', 'a'), createRecord('a_1', 'a'), createRecord('b')]
  const widget = await open(records, { refreshEnabled: true, refreshInterval: '0' }, map)
  await vi.waitFor(() => expect(getCounts('a_0', 'a_1', 'b')).toEqual(['1', '2', '3']))
  // An interval of 0 must not cause endless requests.
  expect(getItem).not.toHaveBeenCalled()
  Object.assign(items, { a: collection(4, 5), b: collection(0) })
  await page.getByRole('button', { name: 'a_0' }).click()
  widget.config.refreshInterval = '2'
  widget.onClose()
  widget.onOpen()
  await vi.waitFor(() => expect(getCounts('a_0', 'a_1', 'b')).toEqual(['4', '5', '0']))
  expect(getItem.mock.calls.map(([id]) => id)).toEqual(['a', 'b'])
})

test('clusters are redrawn after the map has moved far enough, and a click shows their features', async () => {
  const { map } = await open([getRecord('requests')])
  const findClusterLayer = () =>
    map.layers.find(({ id }) => id.startsWith('requests_')) as unknown as { graphics: Graphic[] } | undefined
  await vi.waitFor(() => expect(findClusterLayer()?.graphics.length).toBeGreaterThan(0))
  const [drawn] = findClusterLayer()!.graphics
  const pan = (pixels: number) => map.panBy(pixels / map.width, 0)
  await pan(50)
  expect(findClusterLayer()!.graphics[0]).toBe(drawn)
  await pan(10)
  expect(findClusterLayer()!.graphics[0]).not.toBe(drawn)

  const cluster = findClusterLayer()!.graphics.find(({ attributes }) => Number(attributes['Count']) > 2)!
  const clusterGraphics = findClusterLayer()!.graphics.filter(
    ({ attributes }) => attributes['Data'] === cluster.attributes['Data'],
  )
  expect(clusterGraphics.map(({ symbol }) => (symbol as { text?: string }).text)).toContain(
    String(cluster.attributes['Count']),
  )
  const { x, y } = map.toScreen(cluster.geometry as never)
  await userEvent.click(map.root, { position: { x, y } })
  await expect.element(page.getByText(`1 of ${cluster.attributes['Count']}`)).toBeVisible()
})

test('clusters stay until new features have loaded, even if there are none', async () => {
  const widget = await open([getRecord('requests')])
  const cluster = await vi.waitFor(() => {
    const layer = widget.layerList[0]!.cluster!
    expect(layer.graphics.length).toBeGreaterThan(0)
    return layer
  })
  const [drawn] = cluster.graphics
  const source = cluster.source.queryTarget as { url: string }
  const { url } = source
  source.url = url.replace(services, `${services}/switch/error:500`)
  await expect(cluster.loadData()).rejects.toThrow()
  expect(cluster.graphics[0]).toBe(drawn)
  source.url = url
  const canceled = cluster.loadData()
  cluster.cancelPendingRequests()
  await canceled
  ;(widget.map.getLayer('requests') as FeatureLayer).setDefinitionExpression('1=0')
  await expect.poll(() => cluster.graphics).toEqual([])
})

test('shows which layer is missing, and which stream layer has lost its service', async () => {
  const map = await openWebMap('control-room')
  const crews = map.getLayer('crews_0')!
  map.removeLayer(crews)
  const { errors } = map.webMapResponse as WebMapResponse
  errors.push({ id: 'crews', title: 'Crews', error: new Error('No answer'), async tryAgain() {} })
  await open([getRecord('buses'), getRecord('crews')], {}, map)
  await expect.element(page.getByText('not available')).toBeVisible()
  const buses = map.getLayer('buses') as StreamLayer
  const failure = page.getByText('Not up to date: Buses in service')
  buses._setDrawingResult(new Error('lost'))
  await expect.element(failure).toBeVisible()
  buses._setDrawingResult()
  await expect.element(failure).not.toBeInTheDocument()

  // A layer that the user turned off stays off when another one finishes loading late.
  const countActive = () => page.getByRole('button', { pressed: true }).elements().length
  await userEvent.click(page.getByRole('button', { name: 'Buses in service' }))
  expect([countActive(), buses.visible]).toEqual([0, false])
  map.addLayer(crews)
  await expect.element(page.getByText('not available')).not.toBeInTheDocument()
  expect([countActive(), buses.visible]).toEqual([1, false])
  // A layer that has been removed from the map no longer has a count.
  map.removeLayer(crews)
  await expect.element(page.getByText('not available')).toBeVisible()
  expect([countActive(), buses.visible]).toEqual([0, false])
})

test('on another map, the panel counts the same layers and shows which are missing', async () => {
  const map = await openWebMap('control-room')
  const server = `${services}/server/rest/services`
  const createRecord = (id: string, layer: string, url: string) => ({
    id,
    layer,
    label: layer,
    url,
    symbolData: {},
  })
  await open(
    [
      createRecord('id-on-another-map', 'Citizen Requests', `${services}${requestsPath}`),
      // On this map, another layer has this ID.
      createRecord('traffic_1', 'Houses', `${server}/Planning/LandAndBuildings/MapServer/1`),
      createRecord('lamps', 'Street Lamps', `${server}/PublicSpace/FeatureServer/2`),
    ],
    {},
    map,
  )
  const getItems = () =>
    page
      .getByRole('listitem')
      .elements()
      .map(({ textContent }) => textContent)
  await vi.waitFor(() =>
    expect(getItems()).toEqual([
      expect.stringMatching(/Citizen Requests\s*\d/),
      'Housesnot available',
      'Street Lampsnot available',
    ]),
  )
})

test('HTML in the configuration is shown, but without scripts', async () => {
  const svg = '<svg width="45" height="45"><circle r="9" onclick="alert(1)"></circle></svg>'
  const record = { ...getRecord('crews'), label: '<b>Crews</b><img src="x" onerror="alert(1)">' }
  const symbolData = { icon: null }
  const panelImageData = `<div class="imageDataGFX">${svg}</div>`
  const clustered = getRecord('requests')
  const icon = '<img class="customPlaceholder" src="data:image/gif;base64,R0lGODlhAQABAAAAACw=" alt="">'
  const uploaded = { ...clustered, imageData: '<div></div>', symbolData: { ...clustered.symbolData, icon } }
  const widget = await open([{ ...record, symbolData, panelImageData }, uploaded])
  await expect.element(page.getByText('Crews', { exact: true })).toBeVisible()
  const { domNode } = widget
  expect(domNode.querySelector('.recIcon circle')).not.toBeNull()
  expect(domNode.querySelector('.recLabel b')).not.toBeNull()
  expect(domNode.querySelector('.clusterSymbol img')).not.toBeNull()
  expect(domNode.querySelector('header img')?.getAttribute('src')).toMatch(/^data:image/)
  expect(domNode.querySelector('[onclick], [onerror]')).toBeNull()
})
