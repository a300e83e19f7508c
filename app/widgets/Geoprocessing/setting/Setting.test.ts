import type FeatureLayer from 'corvane/layers/FeatureLayer'
import openWebMap from 'kesto/openWebMap.fixture'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import createTaskConfig from '../createTaskConfig'
import type SelectFeatureSetFromLayer from '../editors/SelectFeatureSetFromLayer'
import type GPWidgetConfig from '../GPWidgetConfig'
import utils from '../utils'
import nls from './nls/strings.json'
import type Setting from './Setting'

const services = inject('services')
const server = `${services}/server/rest/services`
const nearby = `${server}/Planning/Analysis/GPServer/SummarizeNearby`

beforeEach(() => page.viewport(1000, 800))

async function open(config: GPWidgetConfig = {}): Promise<Setting> {
  const map = await openWebMap('demonstration')
  return openSetting<Setting>('Geoprocessing', { map, config: structuredClone(config), width: 780 })
}

const loadConfig = async (url: string) => createTaskConfig(url, await utils.getServiceDescription(url))
const saved = async (setting: Setting) => structuredClone((await setting.getConfig()) as GPWidgetConfig)
const pressButton = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))
const selectParam = (name: string) =>
  userEvent.click(page.getByRole('button', { name: new RegExp(`^${nls.name}: ${name}\\b`) }))
const getTextBox = (name: string) => page.getByRole('textbox', { name, exact: true })
const getParams = () => [...document.querySelectorAll<HTMLElement>('.kesto-gp-params .param')]

/** Opens every parameter and view. */
async function visitAll(): Promise<void> {
  for (const param of getParams()) param.click()
  await pressButton(nls.layerOrder)
  await pressButton(nls.options)
}

test.each([
  ...['Analysis/GPServer/SummarizeNearby', 'Analysis/GPServer/FindNearest', 'Analysis/GPServer/DrawProfile'],
  ...['Reports/GPServer/JoinTable', 'Nearby/GPServer/FindBuildings', 'Density/GPServer/MapDensity'],
])('%s: opening every parameter and saving changes nothing', async (path) => {
  const taskConfig = await loadConfig(`${server}/Planning/${path}`)
  const setting = await open(taskConfig)
  await visitAll()
  const config = await saved(setting)
  const defaults = ({ inputParams = [] }: GPWidgetConfig) => inputParams.map((param) => param.defaultValue)
  expect(defaults(config)).toEqual(defaults(taskConfig))
  setting.setConfig(structuredClone(config))
  await visitAll()
  expect(await saved(setting)).toEqual(config)
})

test('the author can add a task by its URL, and sort, hide, and fill in its parameters', async () => {
  const setting = await open()
  expect(setting.getConfig()).toBe(false)
  await expect.element(page.getByText(nls.serviceURLPlaceholder)).toBeVisible()
  await pressButton('OK')

  await pressButton(nls.setTask)
  await userEvent.click(page.getByRole('radio', { name: 'Service URL' }))
  await userEvent.type(
    page.getByRole('dialog').getByRole('textbox'),
    `${server}/Planning/Analysis/GPServer{Enter}`,
  )
  await userEvent.click(page.getByRole('treeitem', { name: 'Summarize Nearby Features' }))
  await pressButton('OK')
  await expect.poll(() => setting.urlTextBox.value).toBe(nearby)

  await selectParam('Distance')
  await userEvent.fill(page.getByRole('textbox', { name: 'Distance' }).last(), '250')
  await pressButton('Move Distance')
  await userEvent.keyboard('{ArrowUp}')
  await selectParam('Since')
  await userEvent.fill(getTextBox(nls.label), 'Collisions from')
  await userEvent.click(page.getByRole('checkbox', { name: nls.visible }))
  await pressButton(nls.layerOrder)
  await userEvent.click(document.querySelector('[data-action="down"]')!)
  const config = await saved(setting)
  expect(config).toMatchObject({
    taskUrl: nearby,
    isSynchronous: true,
    layerOrder: ['Reach', 'Found', 'Area'],
  })
  expect(config.inputParams!.map(({ name }) => name)).toEqual(['Distance', 'Area', 'Kinds', 'Since'])
  expect(config.inputParams![0]!.defaultValue).toEqual({ distance: 250, units: 'corvaneMeters' })
  expect(config.inputParams![3]).toMatchObject({ label: 'Collisions from', visible: false })
})

test('an invalid default value prevents saving and leaving the parameter', async () => {
  const setting = await open(await loadConfig(`${server}/Planning/Reports/GPServer/JoinTable`))
  await selectParam('Rows')
  await userEvent.fill(page.getByRole('textbox', { name: 'Rows' }), '{"features": [')
  await selectParam('Column')
  await pressButton('OK')
  // The dialog takes a moment to close.
  await expect.poll(() => page.getByRole('alertdialog').elements()).toEqual([])
  expect(setting.detail!.paramSetting.param!.name).toBe('Rows')
  expect(setting.getConfig()).toBe(false)
  await pressButton('OK')
  await userEvent.fill(page.getByRole('textbox', { name: 'Rows' }), '{"features": []}')
  expect((await saved(setting)).inputParams![1]!.defaultValue).toEqual({ features: [] })
})

test('if a custom editor returns a layer, it isn’t stored as the default value', async () => {
  const taskConfig = await loadConfig(nearby)
  const param = taskConfig.inputParams!.find(({ name }) => name === 'Since')!
  Object.assign(param, { dataType: 'GPString', editorName: 'SelectFeatureSetFromLayer', defaultValue: 'a' })
  const setting = await open(taskConfig)
  await selectParam('Since')
  const { paramSetting } = setting.detail!
  const editor = paramSetting.editor as SelectFeatureSetFromLayer
  editor.selectedLayer = paramSetting.map.getLayer(paramSetting.map.graphicsLayerIds[0]!) as FeatureLayer
  const since = (await saved(setting)).inputParams!.find(({ name }) => name === 'Since')!
  expect(since.defaultValue).toBe('a')
})

test('an incomplete date is invalid, not empty', async () => {
  const taskConfig = await loadConfig(nearby)
  taskConfig.inputParams!.find(({ name }) => name === 'Since')!.defaultValue = Date.UTC(2024, 4, 1)
  const setting = await open(taskConfig)
  await selectParam('Since')
  document.querySelector<HTMLInputElement>('[type=date]')!.focus()
  await userEvent.keyboard('{Backspace}')
  expect(setting.getConfig()).toBe(false)
  await pressButton('OK')
  await userEvent.fill(document.querySelector('[type=date]')!, '2024-05-02')
  const since = (await saved(setting)).inputParams!.find(({ name }) => name === 'Since')!
  expect(new Date(since.defaultValue as number).getDate()).toBe(2)
})

test('the order and labels of fields in pop-ups and tables are preserved', async () => {
  const taskConfig = await loadConfig(nearby)
  const fields = [
    { name: 'NAME', alias: 'Called', type: 'corvaneFieldTypeString' },
    { name: 'KIND', alias: 'Sort', type: 'corvaneFieldTypeString' },
  ]
  const [, found, summary] = taskConfig.outputParams!
  found!.popup = { enablePopup: false, title: '${NAME}', fields }
  const output = { title: 'Sums', fields: [{ ...fields[1]!, alias: 'What' }] }
  summary!.defaultValue = { ...(summary!.defaultValue as object), output }
  const setting = await open(taskConfig)
  await visitAll()
  const { outputParams } = await saved(setting)
  expect(outputParams![1]!.popup).toEqual(found!.popup)
  expect(outputParams![2]!.defaultValue).toEqual(summary!.defaultValue)
})

test('opening a parameter doesn’t change its symbol, or the columns of a table that the task doesn’t describe', async () => {
  const taskConfig = await loadConfig(nearby)
  const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [200, 0, 0, 255], width: 1 }
  const symbol = { type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [255, 0, 0, 33], outline }
  const [area] = taskConfig.inputParams!
  Object.assign(area!, { featureSetMode: 'draw', symbol })
  const table = taskConfig.outputParams!.find(({ dataType }) => dataType === 'GPRecordSet')!
  table.defaultValue = undefined
  const setting = await open(taskConfig)
  await visitAll()
  const { inputParams, outputParams } = await saved(setting)
  expect(inputParams![0]!.symbol).toEqual(symbol)
  expect(outputParams!.find(({ name }) => name === table.name)!.defaultValue).toBeUndefined()
})

test('the URL for input features is cleared if the author empties the box, but kept when switching to drawing', async () => {
  const taskConfig = await loadConfig(nearby)
  const featureSetUrl = `${server}/Planning/LandAndBuildings/FeatureServer/6`
  Object.assign(taskConfig.inputParams![0]!, { featureSetMode: 'url', featureSetUrl, showUrlContent: true })
  const setting = await open(taskConfig)
  const getArea = async () => (await saved(setting)).inputParams![0]!
  expect(await getArea()).toMatchObject({
    featureSetUrl,
    showUrlContent: true,
    symbol: { type: 'corvaneSFS' },
  })
  await userEvent.click(page.getByRole('radio', { name: nls.drawOnMap }))
  expect(await getArea()).toMatchObject({ featureSetMode: 'draw', featureSetUrl })
  await userEvent.click(page.getByRole('radio', { name: nls.url }))
  await userEvent.clear(page.getByRole('textbox', { name: nls.url, exact: true }))
  expect(await getArea()).toMatchObject({ featureSetMode: 'url', featureSetUrl: '' })
})

test('the layer order lists only layers that the widget adds itself, and the others keep their positions', async () => {
  const taskConfig = await loadConfig(`${server}/Planning/Nearby/GPServer/FindBuildings`)
  taskConfig.inputParams!.push({ ...taskConfig.inputParams![0]!, name: 'Others' })
  taskConfig.layerOrder = ['Places', 'Reach', 'Others', 'Buildings']
  const setting = await open(taskConfig)
  const rows = () =>
    [...document.querySelectorAll('.layerName .normal-text-div')].map((cell) => cell.textContent)
  await pressButton(nls.layerOrder)
  expect(rows()).toEqual(['Places', 'Others'])
  await userEvent.click(document.querySelector('[data-action="down"]')!)
  await pressButton(nls.options)
  await userEvent.click(page.getByRole('checkbox', { name: nls.useResultMapService }))
  await pressButton(nls.layerOrder)
  expect(rows()).toEqual(['Others', 'Reach', 'Places', 'Buildings'])
  expect((await saved(setting)).useResultMapServer).toBe(false)
})

test('options that the service doesn’t support are disabled, but `useResultMapServer` keeps its stored value', async () => {
  const taskConfig = await loadConfig(`${server}/Planning/Nearby/GPServer/FindBuildings`)
  taskConfig.serverInfo!.hasResultMapServer = false
  taskConfig.outputParams = taskConfig.outputParams!.slice(2)
  const setting = await open({ ...taskConfig, useResultMapServer: true, shareResults: true })
  await pressButton(nls.options)
  for (const name of [nls.useResultMapService, nls.shareResults])
    await expect.element(page.getByRole('checkbox', { name })).toHaveAttribute('aria-disabled', 'true')
  expect(await saved(setting)).toMatchObject({ useResultMapServer: true, shareResults: false })
})

test.each(['never', 'error:500', 'html'])(
  'settings are preserved if the task’s description can’t be loaded: %s',
  async (failure) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const { serverInfo: _, ...stored } = await loadConfig(nearby)
    const taskUrl = nearby.replace('/server', `/switch/${failure}/server`)
    const setting = await open({ ...stored, taskUrl })
    if (failure !== 'never')
      await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
    expect(setting.getConfig()).toEqual({ ...stored, taskUrl })
  },
)

test('a new task replaces the old one once its description has loaded, and the last selection counts', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const setting = await open(await loadConfig(nearby))
  const other = `${server}/Planning/Analysis/GPServer/FindNearest`
  const brokenUrl = other.replace('/server', '/switch/error:500/server')
  setting._onServiceSelected({ url: brokenUrl })
  expect(setting.getConfig()).toBe(false)
  await pressButton('OK')
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  expect(await saved(setting)).toMatchObject({ taskUrl: nearby })
  setting._onServiceSelected({ url: other })
  setting._onServiceSelected({ url: nearby })
  expect(await saved(setting)).toMatchObject({ taskUrl: nearby })
  setting._onServiceSelected({ url: brokenUrl })
  setting._onServiceSelected({ url: other })
  await expect.poll(() => setting.urlTextBox.value).toBe(other)
  expect((await saved(setting)).inputParams).not.toEqual([])
})

test.each([false, true])(
  'a task that has moved to https keeps its settings when it is selected again, with its description loaded: %s',
  async (isLoaded) => {
    const { serverInfo, ...taskConfig } = await loadConfig(nearby)
    taskConfig.inputParams!.find(({ name }) => name === 'Distance')!.label = 'How far'
    const setting = await open(isLoaded ? { ...taskConfig, serverInfo } : taskConfig)
    const moved = nearby.replace('http:', 'https:')
    if (isLoaded) await selectParam('Distance')
    setting._onServiceSelected({ url: moved })
    const { taskUrl, inputParams, serverInfo: savedServerInfo } = await saved(setting)
    expect([taskUrl, setting.urlTextBox.value]).toEqual([moved, moved])
    expect(inputParams).toMatchObject(taskConfig.inputParams!)
    expect(savedServerInfo?.url).toBe(isLoaded ? serverInfo!.url.replace('http:', 'https:') : undefined)
  },
)
