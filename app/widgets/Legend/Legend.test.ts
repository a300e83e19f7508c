import LegendControl from 'corvane/controls/Legend'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, inject, it, vi } from 'vitest'
import defaults from './config.json'
import settingNls from './setting/nls/strings.json'
import Setting from './setting/Setting'
import settingTemplate from './setting/Setting.html?raw'
import Widget from './Widget'
import templateString from './Widget.html?raw'

const server = `${inject('services')}/server/rest/services`
const service = (id: string, name: string, options: object = {}) => ({
  id,
  title: id,
  url: `${server}/${name}/MapServer`,
  layerType: 'OrluneMapServiceLayer',
  ...options,
})
const symbol = { type: 'corvaneSMS', style: 'corvaneSMSCircle', color: [200, 0, 0, 255], size: 9 }
const pointLayer = (id: string, options: object = {}) => ({
  id,
  title: id,
  ...options,
  layerDefinition: {
    geometryType: 'corvaneGeometryPoint',
    drawingInfo: { renderer: { type: 'simple', symbol } },
  },
})

let widget: Widget
afterEach(() => {
  vi.restoreAllMocks()
  widget?.destroy()
  widget?.map.destroy()
})

async function open(webMap: object, config: Record<string, unknown> = structuredClone(defaults)) {
  const map = await openWebMap(webMap)
  widget = new Widget({ templateString, map, config })
  map.container.after(widget.domNode)
  widget.startup()
}

const titles = () =>
  [...widget.domNode.querySelectorAll<HTMLElement>('.corvaneLegendServiceLabel')]
    .filter((element) => element.checkVisibility())
    .map(({ textContent }) => textContent)

it('shows the operational layers that the web map doesn’t exclude, even after a refresh', async () => {
  const config = structuredClone(defaults)
  await open(
    {
      baseMap: { baseMapLayers: [service('base', 'Atlas')] },
      operationalLayers: [
        service('planning', 'Planning/LandAndBuildings', { layers: [{ id: 7, showLegend: false }] }),
        service('world', 'World', { showLegend: false }),
        service('states', 'UnitedStates'),
        {
          id: 'notes',
          title: 'Notes',
          showLegend: false,
          featureCollection: { layers: [pointLayer('note')] },
        },
        {
          id: 'drawn',
          title: 'Drawn',
          featureCollection: { layers: [pointLayer('seen'), pointLayer('unseen', { showLegend: false })] },
        },
      ],
    },
    config,
  )
  const all = ['seen', 'states', 'planning']
  await expect.poll(titles).toEqual(all)
  expect(widget.domNode.textContent).not.toContain('Zoning')
  // The map must not become part of the saved configuration.
  expect(config).toEqual(defaults)

  const model = await LayerInfos.getInstance(widget.map, widget.map.itemInfo)
  model.getLayerInfoById('states')!.setTopLayerVisible(false)
  await expect.poll(titles).toEqual(['seen', 'planning'])
  model.getLayerInfoById('states')!.setTopLayerVisible(true)
  await expect.poll(titles).toEqual(all)
  const ids = [...widget.domNode.querySelectorAll('[id]')].map(({ id }) => id)
  expect(new Set(ids).size).toBe(ids.length)

  for (const id of ['planning', 'states', 'seen']) widget.map.getLayer(id)!.hide()
  await expect.poll(titles).toEqual([])
  const message = () => widget.domNode.querySelector('.corvaneLegendMsg')!
  // The basemap's own symbols may still be loading.
  await expect.poll(() => message().textContent).toBe('No legend')
  expect(message().checkVisibility()).toBe(true)
})

it('shows an error if the layer model fails, and creates nothing after it is destroyed', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const model = vi.spyOn(LayerInfos, 'getInstance').mockRejectedValue(new Error('No layers today'))
  await open({ operationalLayers: [] })
  const alert = () => widget.domNode.querySelector('[role="alert"]')
  await expect.poll(() => alert()?.textContent).toContain('No layers today')
  expect(error).toHaveBeenCalled()
  expect(widget.legend).toBeNull()

  model.mockRestore()
  alert()!.querySelector('button')!.click()
  widget.destroy()
  await LayerInfos.getInstance(widget.map, widget.map.itemInfo)
  expect(widget.legend).toBeNull()
})

it('the settings page preserves unknown settings', () => {
  const config = { other: 1, legend: { arrangement: LegendControl.ALIGN_RIGHT, respectVisibility: false } }
  const page = new Setting({ templateString: settingTemplate, nls: settingNls, config })
  page.startup()
  expect(page.selectArrangement.selectedOptions[0]!.textContent).toBe('Align Right')
  page.respectCurrentMapScale.check()
  expect(page.getConfig()).toEqual({
    other: 1,
    legend: { arrangement: 1, respectVisibility: false, autoUpdate: false, respectCurrentMapScale: true },
  })
  page.setConfig({})
  page.selectArrangement.value = '0'
  expect(getSavedConfig(page)['legend']).toMatchObject({ arrangement: 0, autoUpdate: false })
  page.destroy()
})
