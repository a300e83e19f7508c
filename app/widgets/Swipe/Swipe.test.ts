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
const sketch = (id: string) => ({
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

const swiped = () => widget.swipeControl?.layers.map(({ id }) => id)
const offered = () => [...widget.swipeLayers.options].map(({ text }) => text)
const choose = (id: string) => {
  widget.swipeLayers.value = id
  widget.swipeLayers.dispatchEvent(new Event('change'))
}

it('swipes the selected layer as long as it’s on the map, then the next one, and finally the basemap', async () => {
  const model = await open([service('below', 'World'), service('above', 'UnitedStates')])
  await expect.poll(swiped).toEqual(['above'])
  expect(offered()).toEqual(['above', 'below'])
  const { map } = widget
  await vi.waitUntil(() => widget.swipeControl!.loaded)
  const slider = () => widget.map.container.querySelector<HTMLElement>('[role="slider"]')!
  slider().dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight' }))
  const place = slider().style.left

  choose('below')
  expect(swiped()).toEqual(['below'])
  await expect.poll(() => slider().style.left).toBe(place)
  model.getLayerInfoById('below')!.setTopLayerVisible(false)
  await expect.poll(offered).toEqual(['above', 'below(invisible)\u200e'])
  expect([swiped(), widget.swipeLayers.value]).toEqual([['below'], 'below'])

  const [below, above] = ['below', 'above'].map((id) => map.getLayer(id)!) as [Layer, Layer]
  map.removeLayer(below)
  expect([swiped(), offered()]).toEqual([['above'], ['above']])
  widget.onClose()
  map.removeLayer(above)
  expect([swiped(), offered(), widget.swipeControl!.enabled]).toEqual([['base'], [], false])

  // Another basemap replaces the first one.
  const base = map.getLayer('base')!
  map.removeLayer(base)
  below._basemapGalleryLayerType = 'basemap'
  map.addLayer(below, 0)
  expect(swiped()).toEqual(['below'])
  widget.onOpen()
  expect(widget.swipeControl!.enabled).toBe(true)
  map.addLayer(above)
  expect([swiped(), widget.swipeLayers.disabled]).toEqual([['above'], false])
  widget.onOpen()
  expect([widget.open, widget.swipeLayers.disabled]).toEqual([false, true])
})

it('starts with the configured layer, which can be a feature collection', async () => {
  const notes = { id: 'notes', title: 'Notes', featureCollection: { layers: [sketch('a'), sketch('b')] } }
  await open([notes, service('above', 'World')], { layer: 'notes', style: 'scope' })
  await expect.poll(() => swiped()?.sort()).toEqual(['a', 'b'])
  expect(widget.swipeControl!.type).toBe('scope')
  expect(widget.domNode.textContent).toContain('Select the layer to appear within the spyglass')
})

it('stays off if it was closed before the layers were known', async () => {
  let tell: (layerInfos: LayerInfos) => void
  const answer = new Promise<LayerInfos>((resolve) => (tell = resolve))
  const { getInstance } = LayerInfos
  vi.spyOn(LayerInfos, 'getInstance').mockReturnValueOnce(answer).mockImplementation(getInstance)
  const layerInfos = await open([service('above', 'World')])
  widget.setState('closed')
  widget.onClose()
  tell!(layerInfos)
  await vi.waitUntil(() => widget.loaded)
  expect(widget.swipeControl).toBeNull()
  widget.onOpen()
  await expect.poll(swiped).toEqual(['above'])
})

it('lists hidden layers in its settings, too, and keeps a layer that isn’t available', async () => {
  await open([service('below', 'World'), { ...service('above', 'UnitedStates'), visibility: false }])
  const page = async (config: Config) => {
    const made = new Setting({ templateString: settingTemplate, nls: settingNls, config, map: widget.map })
    made.postCreate()
    made.startup()
    return made
  }
  const first = await page({ style: 'scope', layer: 'below' })
  expect(first.getConfig()).toMatchObject({ style: 'scope', layer: 'below' })
  await vi.waitUntil(() => first.swipeLayers.options.length === 2)
  expect(first.getConfig()).toMatchObject({ style: 'scope', layer: 'below' })
  expect(first.domNode.textContent).toContain('within the spyglass by default')

  // The layer's service doesn't respond.
  widget.map.removeLayer(widget.map.getLayer('below')!)
  await LayerInfos.getInstance(widget.map, widget.map.itemInfo)
  const third = await page({ layer: 'below' })
  await vi.waitUntil(() => third.swipeLayers.options.length === 2)
  expect(third.getConfig()).toMatchObject({ style: 'vertical', layer: 'below' })
  third.setConfig({ layer: 'gone' })
  expect(third.swipeLayers.selectedOptions[0]!.text).toBe('Not on this map: gone')
  expect(third.getConfig()).toMatchObject({ style: 'vertical', layer: 'gone' })

  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(LayerInfos, 'getInstance').mockRejectedValue(new Error('No layers today'))
  const second = await page({ layer: 'lost' })
  await expect
    .poll(() => second.domNode.querySelector('[role="alert"]')?.textContent)
    .toContain('No layers today')
  expect(second.getConfig()).toMatchObject({ style: 'vertical', layer: 'lost' })
  for (const made of [first, second, third]) made.destroy()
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
  await expect.poll(swiped).toEqual(['early'])
  const late = new OrluneDynamicMapServiceLayer(`${server}/World/MapServer`, { id: 'late' })
  widget.map.addLayer(late, 0)
  await expect.poll(swiped).toEqual(['late'])
})

it('finds the configured layer if its ID has changed', async () => {
  const layerNames = { id: 'before', title: 'again', url: `${server}/World/MapServer` }
  await open([service('again', 'World'), service('above', 'UnitedStates')], { layer: 'before', layerNames })
  await expect.poll(swiped).toEqual(['again'])
})
