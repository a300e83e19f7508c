import type FeatureLayer from 'corvane/layers/FeatureLayer'
import openWebMap from 'kesto/openWebMap.fixture'
import saved from 'kesto/saved.fixture'
import { beforeEach, expect, inject, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import type { QueryConfig, QueryTaskConfig } from '../QueryConfig'
import nls from './nls/strings.json'
import type Setting from './Setting'

const server = `${inject('services')}/server/rest/services`
const parcels = `${server}/Planning/LandAndBuildings/FeatureServer/6`

beforeEach(() => page.viewport(1000, 800))

const query = (name: string, url: string): QueryTaskConfig & Record<string, unknown> => ({
  name,
  url,
  filter: {
    logicalOperator: 'AND',
    parts: [
      {
        fieldObj: { name: 'OWNER', label: 'OWNER', shortType: 'string', type: 'corvaneFieldTypeString' },
        operator: 'stringOperatorContains',
        valueObj: { isValid: true, type: 'value', value: 'Trust' },
        interactiveObj: { prompt: 'Owner', hint: '' },
        caseSensitive: false,
      },
    ],
    expr: 'out of date',
  },
  popup: {
    title: '${ADDRESS}',
    fields: [
      { name: 'ZONE', alias: 'Kind', specialType: 'none' },
      { name: 'GONE', alias: 'Gone', specialType: 'none' },
      { name: 'OWNER', alias: 'Owner', specialType: 'link' },
    ],
  },
  resultsSymbol: {
    type: 'corvaneSFS',
    style: 'corvaneSFSSolid',
    color: [255, 0, 0, 90],
    outline: { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [200, 0, 0, 255], width: 2 },
  } as never,
  objectIdField: 'OBJECTID',
  orderByFields: ['ADDRESS desc', 'ZONE'],
  theirs: { kept: 1 },
})

async function open(...queries: QueryTaskConfig[]): Promise<Setting> {
  const map = await openWebMap('demonstration')
  const setting = await openSetting<Setting>('Query', { map, width: 780, height: 600 })
  setting.setConfig({ queries, theirs: 1 } as QueryConfig)
  return setting
}

const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))
const select = (setting: Setting, index: number) =>
  setting.queryList.selectRow(setting.queryList.getRows()[index]!)
const isFilled = (setting: Setting) =>
  expect.poll(() => setting.currentSQS?.filterField.getValue()?.parts.length).toBe(1)

test('saving keeps the stored queries, except for fields that the layer no longer has', async () => {
  const stored = [query('First', parcels), query('Second', parcels)]
  const setting = await open(...structuredClone(stored))
  await isFilled(setting)
  const config = saved(setting)
  const expr = "UPPER(OWNER) LIKE UPPER('%Trust%')"
  expect(config).toMatchObject({ theirs: 1 })
  expect(config.queries[1]).toEqual({ ...stored[1], filter: { ...stored[1]!.filter, expr } })
  const { title, fields } = stored[0]!.popup
  expect(config.queries[0]).toMatchObject({
    ...stored[0],
    filter: { expr, parts: [{ interactiveObj: { prompt: 'Owner' } }] },
    popup: { title, fields: [fields[0], fields[2]] },
    orderByFields: ['ADDRESS DESC', 'ZONE ASC'],
  })
  const copy = structuredClone(config)
  setting.setConfig(structuredClone(config))
  await isFilled(setting)
  expect(saved(setting)).toEqual(copy)
})

test('a query whose layer can’t be read can be left, and is saved as it was stored', async () => {
  const lost = query('Lost', `${server}/Nowhere/FeatureServer/0`)
  const setting = await open(structuredClone(lost), query('Parcels', parcels))
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  select(setting, 1)
  await isFilled(setting)
  select(setting, 0)
  expect(saved(setting).queries[0]).toMatchObject({ popup: lost.popup, theirs: lost['theirs'] })
  expect(saved(setting).queries).toHaveLength(2)
})

test('selecting the same layer with an https URL keeps the query’s settings', async () => {
  const setting = await open(query('Parcels', parcels))
  await isFilled(setting)
  const [before] = structuredClone(saved(setting).queries)
  const url = parcels.replace('http:', 'https:')
  setting.currentSQS!.moveTo(url)
  expect(saved(setting).queries).toEqual([{ ...before, url }])
})

test('an incomplete query stays open, and a message says what is missing', async () => {
  const setting = await open(query('First', parcels), query('Second', parcels))
  await isFilled(setting)
  setting.currentSQS!.title.setValue('')
  select(setting, 1)
  await expect.element(page.getByText(nls.setTitleTip)).toBeVisible()
  await press('OK')
  expect(setting.queryList.selectedRow).toBe(setting.queryList.getRows()[0])
  expect(setting.currentSQS!.urlTextBox.value).toBe(parcels)
  await expect.element(page.getByRole('textbox', { name: 'Title' })).toBeVisible()
  setting.currentSQS!.title.setValue('A lot')
  select(setting, 1)
  await isFilled(setting)
  expect(saved(setting).queries[0]!.popup!.title).toBe('A lot')
})

test('a query for a layer of the map starts with the map’s filter, and one for a table has no symbol', async () => {
  const setting = await open()
  const requests = setting.map.getLayer('requests') as FeatureLayer
  requests.setDefinitionExpression("STATUS = 'new'")
  const choose = async (name: string) => {
    const { length } = setting.queryList.getRows()
    await press(nls.addNew)
    await userEvent.click(page.getByRole('treeitem', { name, exact: true }))
    await press('OK')
    await expect.poll(() => setting.queryList.getRows().length).toBe(length + 1)
    // Wait until the dialog has closed.
    await expect.poll(() => page.getByRole('dialog').elements()).toHaveLength(0)
  }
  await choose('Citizen Requests')
  await isFilled(setting)
  await choose('Comments on Requests')
  await expect.poll(() => setting.currentSQS?.objectIdField.value).toBeTruthy()
  const [layer, table] = saved(setting).queries
  expect(layer).toMatchObject({
    name: 'Citizen Requests',
    filter: { expr: "STATUS = 'new'" },
    objectIdField: 'OBJECTID',
    resultsSymbol: { type: 'corvaneSMS' },
    orderByFields: [],
  })
  expect(table!.resultsSymbol).toBeNull()

  await userEvent.click(setting.queryList.getRows()[1]!.querySelector('[data-action="delete"]')!)
  expect(setting.queryList.selectedRow).toBe(setting.queryList.getRows()[0])
  expect(saved(setting).queries).toHaveLength(1)
})

test('results can be sorted by several fields, each of which can be used only once', async () => {
  const setting = await open(query('First', parcels))
  await isFilled(setting)
  await userEvent.click(page.getByRole('tab', { name: nls.resultsSetting }))
  await press(nls.setSortingFields)
  await press(nls.addSorting)
  const tips = () =>
    [...document.querySelectorAll('.simple-table-cell.sortTip')].map((cell) => cell.textContent)
  expect(tips()).toEqual([nls.sortBy, nls.thenBy, nls.thenBy])
  await userEvent.click(document.querySelector('.kesto-query-setting-sort-fields [data-action="delete"]')!)
  expect(tips()).toEqual([nls.sortBy, nls.thenBy])
  await press('OK')
  await expect.poll(() => saved(setting).queries[0]!.orderByFields).toEqual(['ZONE ASC', 'OBJECTID ASC'])
})
