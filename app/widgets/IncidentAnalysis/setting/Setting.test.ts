import getSavedConfig from 'kesto/getSavedConfig.fixture'
import type IncidentConfig from 'kesto/incident/IncidentConfig'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import defaults from '../config.json'
import type Setting from './Setting'

const createField = (type: string, expression: string, label: string) => ({
  value: 0,
  type,
  expression,
  label,
})
const weather = { label: 'Weather', type: 'weather', layers: 'Closures', url: defaults.special_layer.url }
const houses = {
  label: '',
  type: 'summary',
  layers: 'Houses',
  advConfig: { url: 'somewhere', fields: [createField('count', 'OBJECTID', 'COUNT')] },
}
const missing = { label: 'Hospitals', type: 'closest', layers: 'Hospitals' }
const stored = { ...defaults, distanceUnits: 'yards', tabs: [houses, weather, missing], theirs: { kept: 1 } }

async function open(config: object = {}): Promise<Setting> {
  const map = await openWebMap('incidents')
  document.getElementById(kestoConfig.mainPageId)!.style.height = '700px'
  const setting = await openSetting<Setting>('IncidentAnalysis', {
    map,
    width: 780,
    height: 460,
    config: structuredClone({ ...stored, ...config }),
  })
  await expect.poll(() => setting.domNode.querySelector('[aria-busy]') ?? setting.domNode.ariaBusy).toBe(null)
  return setting
}

const button = (name: string, nth = 0) => page.getByRole('button', { name, exact: true }).nth(nth)
const picker = page.getByRole('dialog', { name: 'Select Fields' })

test('stored settings are preserved, with the weather tab first', async () => {
  expect(getSavedConfig(await open())).toMatchObject({ ...stored, tabs: [weather, houses, missing] })
})

test('a tab with several layers adopts their current titles', async () => {
  const landLayer = (number: number, title: string) => ({ id: `land_${number}`, title })
  const tab = {
    type: 'closest',
    layers: 'Homes, Streets',
    layerNames: [landLayer(1, 'Homes'), landLayer(4, 'Streets')],
  }
  const layerNames = [landLayer(1, 'Houses'), landLayer(4, 'Streets')]
  const currentTab = { type: 'closest', layers: 'Houses,Streets', layerNames }
  const tabs = [{ layers: 'Houses, Streets', layerNames }, currentTab]
  expect(getSavedConfig(await open({ tabs: [tab, currentTab] })).tabs).toMatchObject(tabs)
})

test('selected fields are kept if the author opens those of another layer and cancels', async () => {
  const setting = await open()
  const { selectLayers } = setting.tabTable.getValue()[0]!
  await userEvent.selectOptions(selectLayers, 'Streets')
  await userEvent.click(button('Edit'))
  await userEvent.click(button('Cancel'))
  await userEvent.selectOptions(selectLayers, 'Houses')
  expect(getSavedConfig(setting)).toMatchObject({ ...stored, tabs: [weather, houses, missing] })
})

test.each([
  ['10', '5'],
  ['10', '10'],
  ['', '5'],
  ['5', ''],
  ['-1', '5'],
])('a buffer range from "%s" to "%s" is rejected, and the previous one is kept', async (minimum, maximum) => {
  const setting = await open()
  setting.buffer_min.value = minimum
  setting.buffer_max.value = maximum
  expect(setting.getConfig()).toBe(false)
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(/distance/i)
  expect(setting.config.bufferRange).toEqual(defaults.bufferRange)
})

test('a map without an item ID leaves the settings unchanged', async () => {
  const map = await openWebMap('incidents')
  delete map.itemId
  const setting = await openSetting<Setting>('IncidentAnalysis', { map, config: structuredClone(stored) })
  await expect.element(page.getByRole('alert')).toHaveTextContent('No operational layers found.')
  expect(setting.getConfig()).toEqual(stored)
})

test('a summary offers numeric fields and totals, and other tabs offer up to three fields of any type', async () => {
  const setting = await open({ tabs: [] })
  const tabs = () => getSavedConfig(setting).tabs as IncidentConfig['tabs']
  const edit = async (nth: number) => {
    await userEvent.click(button('Edit', nth))
    await expect.element(button('Add Field')).toBeVisible()
  }
  const confirm = async () => {
    await userEvent.click(button('Ok'))
    await expect.poll(() => picker.elements()).toEqual([])
  }
  await userEvent.click(button('Add Tab'))
  await userEvent.click(button('Add Tab'))
  const [first, second] = setting.tabTable.getValue()
  for (const { selectLayers } of [first!, second!]) await userEvent.selectOptions(selectLayers, 'Streets')
  await userEvent.selectOptions(first!.selectTypes, 'Summary')
  await edit(0)
  const box = (name: string) => page.getByRole('checkbox', { name })
  await expect.element(box('Show Area')).toHaveAttribute('aria-disabled', 'true')
  await userEvent.click(box('Show Length'))
  await userEvent.click(button('Add Field'))
  const fields = picker.getByRole('combobox', { name: 'Field' })
  expect((fields.element() as HTMLSelectElement).textContent).not.toContain('Name')
  await userEvent.selectOptions(picker.getByRole('combobox', { name: 'Type' }), 'MAX')
  await confirm()
  const url = expect.stringContaining('/LandAndBuildings/MapServer/4')
  expect(tabs()[0]).toMatchObject({
    type: 'summary',
    layers: 'Streets',
    advConfig: { url, fields: [createField('length', 'OBJECTID', 'LENGTH'), { type: 'max' }] },
  })

  await edit(1)
  for (let count = 0; count < 3; count++) await userEvent.click(button('Add Field'))
  await userEvent.selectOptions(fields.nth(2), 'Name')
  await userEvent.click(picker.getByRole('button', { name: 'Move up' }).nth(2))
  await userEvent.click(button('Add Field'))
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('Maximum limit reached')
  await userEvent.click(button('OK'))
  await confirm()
  expect(tabs()[1]!.advConfig!.fields).toMatchObject([{}, createField('out', 'NAME', 'Name'), {}])

  // Fields of the previous layer don't apply to another one.
  await userEvent.selectOptions(second!.selectLayers, 'Schools')
  expect(tabs()[1]).toMatchObject({ label: '', type: 'closest', layers: 'Schools' })
  await edit(1)
  await userEvent.click(button('Cancel'))
  expect(tabs()[1]!.advConfig).toEqual({})
})

test('a tab with several layers offers the fields of all of them', async () => {
  const { url } = houses.advConfig
  const multiLayerTab = {
    ...{ label: '', type: 'closest', layers: 'Streets, Schools' },
    advConfig: {
      url,
      fields: [createField('out', 'PUPILS', 'Students'), createField('out', 'CLASS', 'Class')],
    },
  }
  const setting = await open({ tabs: [multiLayerTab] })
  await userEvent.click(button('Edit'))
  const fields = picker.getByRole('combobox', { name: 'Field' })
  await expect.element(fields.first()).toHaveValue('PUPILS')
  await userEvent.click(button('Ok'))
  expect(getSavedConfig(setting).tabs).toMatchObject([multiLayerTab])
})

test('a tab whose layer is missing keeps its fields, and can’t get others', async () => {
  const setting = await open()
  await userEvent.click(button('Edit', 1))
  await expect.element(picker.getByRole('alert')).toHaveTextContent('no longer on the map')
  expect(picker.getByRole('button', { name: 'Ok' }).elements()).toMatchObject([{ disabled: true }])
  await userEvent.keyboard('{Escape}')
  expect(getSavedConfig(setting).tabs).toMatchObject([weather, houses, missing])
})

test('weather layers are selected by title', async () => {
  const setting = await open()
  await userEvent.click(button('Select Weather Layers'))
  await userEvent.click(page.getByRole('checkbox', { name: 'Land and Buildings' }))
  await userEvent.click(button('Ok'))
  await expect.element(page.getByText('Land and Buildings,Closures')).toBeVisible()
  expect(getSavedConfig(setting).tabs[0]).toMatchObject({ ...weather, layers: 'Land and Buildings,Closures' })
  setting.chk_weather.uncheck()
  expect(getSavedConfig(setting).tabs).toMatchObject([houses, missing])
})
