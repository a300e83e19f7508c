import type Layer from 'corvane/layers/layer'
import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, inject, it, vi } from 'vitest'
import openWidget, { openSetting } from '../openWidget.fixture'
import settingNls from './setting/nls/strings.json'
import Setting from './setting/Setting'
import settingTemplate from './setting/Setting.html?raw'
import type { Config, default as Widget } from './Widget'

const server = `${inject('services')}/server/rest/services`
const service = (id: string, name: string) => ({
  id,
  title: id,
  url: `${server}/${name}/MapServer`,
  layerType: 'OrluneMapServiceLayer',
})
const pointLayer = (id: string) => ({
  id,
  title: id,
  layerDefinition: { geometryType: 'corvaneGeometryPoint', drawingInfo: {} },
})
const baseMap = { baseMapLayers: [service('base', 'Light')] }

let widget: Widget
afterEach(() => {
  vi.restoreAllMocks()
})

async function open(operationalLayers: object[], config: Config = {}) {
  const map = await openWebMap({ baseMap, operationalLayers })
  const services = (operationalLayers as { id: string; url?: string }[]).filter(({ url }) => url)
  await vi.waitUntil(() => services.every(({ id }) => map.getLayer(id)?.getMap()))
  widget = await openWidget<Widget>('Swipe', { map, config })
  return LayerInfos.getInstance(map, map.itemInfo)
}

const swipedIds = () => widget.swipeControl?.layers.map(({ id }) => id)
const optionTexts = () => [...widget.swipeLayers.options].map(({ text }) => text)
const selectLayer = (id: string) => {
  widget.swipeLayers.value = id
  widget.swipeLayers.dispatchEvent(new Event('change'))
}

it('swipes the selected layer as long as it’s on the map, then the next one, and finally the basemap', async () => {
  const model = await open([service('below', 'World'), service('above', 'UnitedStates')])
  await expect.poll(swipedIds).toEqual(['above'])
  expect(optionTexts()).toEqual(['above', 'below'])
  const { map } = widget
  await vi.waitUntil(() => widget.swipeControl!.loaded)
  const slider = () => widget.map.container.querySelector<HTMLElement>('[role="slider"]')!
  slider().dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight' }))
  const position = slider().style.left

  selectLayer('below')
  expect(swipedIds()).toEqual(['below'])
  await expect.poll(() => slider().style.left).toBe(position)
  model.getLayerInfoById('below')!.setTopLayerVisible(false)
  await expect.poll(optionTexts).toEqual(['above', 'below(invisible)\u200e'])
  expect([swipedIds(), widget.swipeLayers.value]).toEqual([['below'], 'below'])

  const [below, above] = ['below', 'above'].map((id) => map.getLayer(id)!) as [Layer, Layer]
  map.removeLayer(below)
  expect([swipedIds(), optionTexts()]).toEqual([['above'], ['above']])
  widget.onClose()
  map.removeLayer(above)
  expect([swipedIds(), optionTexts(), widget.swipeControl!.enabled]).toEqual([['base'], [], false])

  // Another basemap replaces the first one.
  const base = map.getLayer('base')!
  map.removeLayer(base)
  below._basemapGalleryLayerType = 'basemap'
  map.addLayer(below, 0)
  expect(swipedIds()).toEqual(['below'])
  widget.onOpen()
  expect(widget.swipeControl!.enabled).toBe(true)
  map.addLayer(above)
  expect([swipedIds(), widget.swipeLayers.disabled]).toEqual([['above'], false])
  widget.onOpen()
  expect([widget.open, widget.swipeLayers.disabled]).toEqual([false, true])
})

it('swipes the result of a task again after the task has run again', async () => {
  await open([service('result', 'World'), service('above', 'UnitedStates')])
  await expect.poll(swipedIds).toEqual(['above'])
  selectLayer('result')
  const { map } = widget
  const result = map.getLayer('result')!
  map.removeLayer(result)
  expect(swipedIds()).toEqual(['above'])
  map.addLayer(result)
  await expect.poll(swipedIds).toEqual(['result'])
})

it('starts with the configured layer, which can be a feature collection', async () => {
  const notes = {
    id: 'notes',
    title: 'Notes',
    featureCollection: { layers: [pointLayer('a'), pointLayer('b')] },
  }
  await open([notes, service('above', 'World')], { layer: 'notes', style: 'scope' })
  await expect.poll(() => swipedIds()?.sort()).toEqual(['a', 'b'])
  expect(widget.swipeControl!.type).toBe('scope')
  expect(widget.domNode.textContent).toContain('Select the layer to appear within the spyglass')
})

it('stays off if it was closed before the layers were known', async () => {
  let resolveLayers: (layerInfos: LayerInfos) => void
  const pending = new Promise<LayerInfos>((resolve) => (resolveLayers = resolve))
  const { getInstance } = LayerInfos
  vi.spyOn(LayerInfos, 'getInstance').mockReturnValueOnce(pending).mockImplementation(getInstance)
  const layerInfos = await open([service('above', 'World')])
  widget.setState('closed')
  widget.onClose()
  resolveLayers!(layerInfos)
  await vi.waitUntil(() => widget.loaded)
  expect(widget.swipeControl).toBeNull()
  widget.onOpen()
  await expect.poll(swipedIds).toEqual(['above'])
})

it('lists hidden layers in its settings, too, and keeps a layer that isn’t available', async () => {
  await open([service('below', 'World'), { ...service('above', 'UnitedStates'), visibility: false }])
  const openPage = async (config: Config) => {
    const setting = new Setting({ templateString: settingTemplate, nls: settingNls, config, map: widget.map })
    setting.postCreate()
    setting.startup()
    return setting
  }
  const first = await openPage({ style: 'scope', layer: 'below' })
  expect(first.getConfig()).toMatchObject({ style: 'scope', layer: 'below' })
  await vi.waitUntil(() => first.swipeLayers.options.length === 2)
  expect(first.getConfig()).toMatchObject({ style: 'scope', layer: 'below' })
  expect(first.domNode.textContent).toContain('within the spyglass by default')

  // The layer's service doesn't respond.
  widget.map.removeLayer(widget.map.getLayer('below')!)
  await LayerInfos.getInstance(widget.map, widget.map.itemInfo)
  const missingLayerPage = await openPage({ layer: 'below' })
  await vi.waitUntil(() => missingLayerPage.swipeLayers.options.length === 2)
  expect(missingLayerPage.getConfig()).toMatchObject({ style: 'vertical', layer: 'below' })
  missingLayerPage.setConfig({ layer: 'gone' })
  expect(missingLayerPage.swipeLayers.selectedOptions[0]!.text).toBe('Not on this map: gone')
  expect(missingLayerPage.getConfig()).toMatchObject({ style: 'vertical', layer: 'gone' })

  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(LayerInfos, 'getInstance').mockRejectedValue(new Error('No layers today'))
  const failedPage = await openPage({ layer: 'lost' })
  await expect
    .poll(() => failedPage.domNode.querySelector('[role="alert"]')?.textContent)
    .toContain('No layers today')
  expect(failedPage.getConfig()).toMatchObject({ style: 'vertical', layer: 'lost' })
  for (const setting of [first, failedPage, missingLayerPage]) setting.destroy()
})

it('starts with the first visible layer if none is configured, like its settings page', async () => {
  // The topmost layers are hidden.
  const map = await openWebMap('data-review')
  const setting = await openSetting<Setting>('Swipe', { map })
  await vi.waitUntil(() => setting.swipeLayers.value)
  const widget = await openWidget<Widget>('Swipe', { map })
  await vi.waitUntil(() => widget._currentLayerId)
  expect([setting.swipeLayers.value, widget._currentLayerId]).toEqual(['signs', 'signs'])
})

it('switches to the configured layer when it’s added late', async () => {
  await open([service('early', 'World')], { layer: 'late' })
  await expect.poll(swipedIds).toEqual(['early'])
  const late = new OrluneDynamicMapServiceLayer(`${server}/World/MapServer`, { id: 'late' })
  widget.map.addLayer(late, 0)
  await expect.poll(swipedIds).toEqual(['late'])
})

it('finds the configured layer if its ID has changed', async () => {
  const layerNames = { id: 'before', title: 'again', url: `${server}/World/MapServer` }
  await open([service('again', 'World'), service('above', 'UnitedStates')], { layer: 'before', layerNames })
  await expect.poll(swipedIds).toEqual(['again'])
})
