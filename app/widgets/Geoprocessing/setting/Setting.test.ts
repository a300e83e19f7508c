import type FeatureLayer from 'corvane/layers/FeatureLayer'
import openWebMap from 'kesto/openWebMap.fixture'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import configOf from '../configOf'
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

const describe = async (url: string) => configOf(url, await utils.getServiceDescription(url))
const saved = async (setting: Setting) => structuredClone((await setting.getConfig()) as GPWidgetConfig)
const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))
const select = (name: string) =>
  userEvent.click(page.getByRole('button', { name: new RegExp(`^${nls.name}: ${name}\\b`) }))
const box = (name: string) => page.getByRole('textbox', { name, exact: true })
const params = () => [...document.querySelectorAll<HTMLElement>('.kesto-gp-params .param')]

/** Opens every parameter and view. */
async function visitAll(): Promise<void> {
  for (const param of params()) param.click()
  await press(nls.layerOrder)
  await press(nls.options)
}

test.each([
  ...['Analysis/GPServer/SummarizeNearby', 'Analysis/GPServer/FindNearest', 'Analysis/GPServer/DrawProfile'],
  ...['Reports/GPServer/JoinTable', 'Nearby/GPServer/FindBuildings', 'Density/GPServer/MapDensity'],
])('%s: opening every parameter and saving changes nothing', async (path) => {
  const described = await describe(`${server}/Planning/${path}`)
  const setting = await open(described)
  await visitAll()
  const config = await saved(setting)
  const defaults = ({ inputParams = [] }: GPWidgetConfig) => inputParams.map((param) => param.defaultValue)
  expect(defaults(config)).toEqual(defaults(described))
  setting.setConfig(structuredClone(config))
  await visitAll()
  expect(await saved(setting)).toEqual(config)
})

test('the author can add a task by its URL, and sort, hide, and fill in its parameters', async () => {
  const setting = await open()
  expect(setting.getConfig()).toBe(false)
  await expect.element(page.getByText(nls.serviceURLPlaceholder)).toBeVisible()
  await press('OK')

  await press(nls.setTask)
  await userEvent.click(page.getByRole('radio', { name: 'Service URL' }))
  await userEvent.type(
    page.getByRole('dialog').getByRole('textbox'),
    `${server}/Planning/Analysis/GPServer{Enter}`,
  )
  await userEvent.click(page.getByRole('treeitem', { name: 'Summarize Nearby Features' }))
  await press('OK')
  await expect.poll(() => setting.urlTextBox.value).toBe(nearby)

  await select('Distance')
  await userEvent.fill(page.getByRole('textbox', { name: 'Distance' }).last(), '250')
  await press('Move Distance')
  await userEvent.keyboard('{ArrowUp}')
  await select('Since')
  await userEvent.fill(box(nls.label), 'Collisions from')
  await userEvent.click(page.getByRole('checkbox', { name: nls.visible }))
  await press(nls.layerOrder)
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
  const setting = await open(await describe(`${server}/Planning/Reports/GPServer/JoinTable`))
  await select('Rows')
  await userEvent.fill(page.getByRole('textbox', { name: 'Rows' }), '{"features": [')
  await select('Column')
  await press('OK')
  // The dialog takes a moment to close.
  await expect.poll(() => page.getByRole('alertdialog').elements()).toEqual([])
  expect(setting.detail!.paramSetting.param!.name).toBe('Rows')
  expect(setting.getConfig()).toBe(false)
  await press('OK')
  await userEvent.fill(page.getByRole('textbox', { name: 'Rows' }), '{"features": []}')
  expect((await saved(setting)).inputParams![1]!.defaultValue).toEqual({ features: [] })
})

test('if a custom editor returns a layer, it isn’t stored as the default value', async () => {
  const described = await describe(nearby)
  const param = described.inputParams!.find(({ name }) => name === 'Since')!
  Object.assign(param, { dataType: 'GPString', editorName: 'SelectFeatureSetFromLayer', defaultValue: 'a' })
  const setting = await open(described)
  await select('Since')
  const { paramSetting } = setting.detail!
  const editor = paramSetting.editor as SelectFeatureSetFromLayer
  editor.selectedLayer = paramSetting.map.getLayer(paramSetting.map.graphicsLayerIds[0]!) as FeatureLayer
  const since = (await saved(setting)).inputParams!.find(({ name }) => name === 'Since')!
  expect(since.defaultValue).toBe('a')
})

test('an incomplete date is invalid, not empty', async () => {
  const described = await describe(nearby)
  described.inputParams!.find(({ name }) => name === 'Since')!.defaultValue = Date.UTC(2024, 4, 1)
  const setting = await open(described)
  await select('Since')
  document.querySelector<HTMLInputElement>('[type=date]')!.focus()
  await userEvent.keyboard('{Backspace}')
  expect(setting.getConfig()).toBe(false)
  await press('OK')
  await userEvent.fill(document.querySelector('[type=date]')!, '2024-05-02')
  const since = (await saved(setting)).inputParams!.find(({ name }) => name === 'Since')!
  expect(new Date(since.defaultValue as number).getDate()).toBe(2)
})

test('the order and labels of fields in pop-ups and tables are preserved', async () => {
  const described = await describe(nearby)
  const fields = [
    { name: 'NAME', alias: 'Called', type: 'corvaneFieldTypeString' },
    { name: 'KIND', alias: 'Sort', type: 'corvaneFieldTypeString' },
  ]
  const [, found, summary] = described.outputParams!
  found!.popup = { enablePopup: false, title: '${NAME}', fields }
  const output = { title: 'Sums', fields: [{ ...fields[1]!, alias: 'What' }] }
  summary!.defaultValue = { ...(summary!.defaultValue as object), output }
  const setting = await open(described)
  await visitAll()
  const { outputParams } = await saved(setting)
  expect(outputParams![1]!.popup).toEqual(found!.popup)
  expect(outputParams![2]!.defaultValue).toEqual(summary!.defaultValue)
})

test('opening a parameter doesn’t change its symbol, or the columns of a table that the task doesn’t describe', async () => {
  const described = await describe(nearby)
  const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [200, 0, 0, 255], width: 1 }
  const symbol = { type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [255, 0, 0, 33], outline }
  const [area] = described.inputParams!
  Object.assign(area!, { featureSetMode: 'draw', symbol })
  const table = described.outputParams!.find(({ dataType }) => dataType === 'GPRecordSet')!
  table.defaultValue = undefined
  const setting = await open(described)
  await visitAll()
  const { inputParams, outputParams } = await saved(setting)
  expect(inputParams![0]!.symbol).toEqual(symbol)
  expect(outputParams!.find(({ name }) => name === table.name)!.defaultValue).toBeUndefined()
})

test('the URL for input features is cleared if the author empties the box, but kept when switching to drawing', async () => {
  const described = await describe(nearby)
  const featureSetUrl = `${server}/Planning/LandAndBuildings/FeatureServer/6`
  Object.assign(described.inputParams![0]!, { featureSetMode: 'url', featureSetUrl, showUrlContent: true })
  const setting = await open(described)
  const area = async () => (await saved(setting)).inputParams![0]!
  expect(await area()).toMatchObject({ featureSetUrl, showUrlContent: true, symbol: { type: 'corvaneSFS' } })
  await userEvent.click(page.getByRole('radio', { name: nls.drawOnMap }))
  expect(await area()).toMatchObject({ featureSetMode: 'draw', featureSetUrl })
  await userEvent.click(page.getByRole('radio', { name: nls.url }))
  await userEvent.clear(page.getByRole('textbox', { name: nls.url, exact: true }))
  expect(await area()).toMatchObject({ featureSetMode: 'url', featureSetUrl: '' })
})

test('the layer order lists only layers that the widget adds itself, and the others keep their positions', async () => {
  const described = await describe(`${server}/Planning/Nearby/GPServer/FindBuildings`)
  described.inputParams!.push({ ...described.inputParams![0]!, name: 'Others' })
  described.layerOrder = ['Places', 'Reach', 'Others', 'Buildings']
  const setting = await open(described)
  const rows = () =>
    [...document.querySelectorAll('.layerName .normal-text-div')].map((cell) => cell.textContent)
  await press(nls.layerOrder)
  expect(rows()).toEqual(['Places', 'Others'])
  await userEvent.click(document.querySelector('[data-action="down"]')!)
  await press(nls.options)
  await userEvent.click(page.getByRole('checkbox', { name: nls.useResultMapService }))
  await press(nls.layerOrder)
  expect(rows()).toEqual(['Others', 'Reach', 'Places', 'Buildings'])
  expect((await saved(setting)).useResultMapServer).toBe(false)
})

test('options that the service doesn’t support are disabled, but `useResultMapServer` keeps its stored value', async () => {
  const described = await describe(`${server}/Planning/Nearby/GPServer/FindBuildings`)
  described.serverInfo!.hasResultMapServer = false
  described.outputParams = described.outputParams!.slice(2)
  const setting = await open({ ...described, useResultMapServer: true, shareResults: true })
  await press(nls.options)
  for (const name of [nls.useResultMapService, nls.shareResults])
    await expect.element(page.getByRole('checkbox', { name })).toHaveAttribute('aria-disabled', 'true')
  expect(await saved(setting)).toMatchObject({ useResultMapServer: true, shareResults: false })
})

test.each(['never', 'error:500', 'html'])(
  'settings are preserved if the task’s description can’t be loaded: %s',
  async (how) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const { serverInfo: _, ...stored } = await describe(nearby)
    const taskUrl = nearby.replace('/server', `/switch/${how}/server`)
    const setting = await open({ ...stored, taskUrl })
    if (how !== 'never') await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
    expect(setting.getConfig()).toEqual({ ...stored, taskUrl })
  },
)

test('a new task replaces the old one once its description has loaded, and the last selection counts', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const setting = await open(await describe(nearby))
  const other = `${server}/Planning/Analysis/GPServer/FindNearest`
  const lost = other.replace('/server', '/switch/error:500/server')
  setting._onServiceSelected({ url: lost })
  expect(setting.getConfig()).toBe(false)
  await press('OK')
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  expect(await saved(setting)).toMatchObject({ taskUrl: nearby })
  setting._onServiceSelected({ url: other })
  setting._onServiceSelected({ url: nearby })
  expect(await saved(setting)).toMatchObject({ taskUrl: nearby })
  setting._onServiceSelected({ url: lost })
  setting._onServiceSelected({ url: other })
  await expect.poll(() => setting.urlTextBox.value).toBe(other)
  expect((await saved(setting)).inputParams).not.toEqual([])
})

test.each([false, true])(
  'a task that has moved to https keeps its settings when it is selected again, with its description loaded: %s',
  async (isRead) => {
    const { serverInfo, ...described } = await describe(nearby)
    described.inputParams!.find(({ name }) => name === 'Distance')!.label = 'How far'
    const setting = await open(isRead ? { ...described, serverInfo } : described)
    const moved = nearby.replace('http:', 'https:')
    if (isRead) await select('Distance')
    setting._onServiceSelected({ url: moved })
    const { taskUrl, inputParams, serverInfo: server } = await saved(setting)
    expect([taskUrl, setting.urlTextBox.value]).toEqual([moved, moved])
    expect(inputParams).toMatchObject(described.inputParams!)
    expect(server?.url).toBe(isRead ? serverInfo!.url.replace('http:', 'https:') : undefined)
  },
)
