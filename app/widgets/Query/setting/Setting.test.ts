import type FeatureLayer from 'corvane/layers/FeatureLayer'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import { beforeEach, expect, inject, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import type { QueryConfig, QueryTaskConfig } from '../QueryConfig'
import nls from './nls/strings.json'
import type Setting from './Setting'

const server = `${inject('services')}/server/rest/services`
const parcels = `${server}/Planning/LandAndBuildings/FeatureServer/6`

beforeEach(() => page.viewport(1000, 800))

const createQuery = (name: string, url: string): QueryTaskConfig & Record<string, unknown> => ({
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

const pressButton = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))
const selectQuery = (setting: Setting, index: number) =>
  setting.queryList.selectRow(setting.queryList.getRows()[index]!)
const waitForFilter = (setting: Setting) =>
  expect.poll(() => setting.currentSQS?.filterField.getValue()?.parts.length).toBe(1)

test('saving keeps the stored queries, except for fields that the layer no longer has', async () => {
  const stored = [createQuery('First', parcels), createQuery('Second', parcels)]
  const setting = await open(...structuredClone(stored))
  await waitForFilter(setting)
  const config = getSavedConfig(setting)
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
  await waitForFilter(setting)
  expect(getSavedConfig(setting)).toEqual(copy)
})

test('authors can leave a query whose layer can’t be read, and it is saved as it was stored', async () => {
  const lost = createQuery('Lost', `${server}/Nowhere/FeatureServer/0`)
  const setting = await open(structuredClone(lost), createQuery('Parcels', parcels))
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  selectQuery(setting, 1)
  await waitForFilter(setting)
  selectQuery(setting, 0)
  expect(getSavedConfig(setting).queries[0]).toMatchObject({ popup: lost.popup, theirs: lost['theirs'] })
  expect(getSavedConfig(setting).queries).toHaveLength(2)
})

test('selecting the same layer with an https URL keeps the query’s settings', async () => {
  const setting = await open(createQuery('Parcels', parcels))
  await waitForFilter(setting)
  const [before] = structuredClone(getSavedConfig(setting).queries)
  const url = parcels.replace('http:', 'https:')
  setting.currentSQS!.changeUrl(url)
  expect(getSavedConfig(setting).queries).toEqual([{ ...before, url }])
})

test('an incomplete query stays open, and a message says what is missing', async () => {
  const setting = await open(createQuery('First', parcels), createQuery('Second', parcels))
  await waitForFilter(setting)
  setting.currentSQS!.title.setValue('')
  selectQuery(setting, 1)
  await expect.element(page.getByText(nls.setTitleTip)).toBeVisible()
  await pressButton('OK')
  expect(setting.queryList.selectedRow).toBe(setting.queryList.getRows()[0])
  expect(setting.currentSQS!.urlTextBox.value).toBe(parcels)
  await expect.element(page.getByRole('textbox', { name: 'Title' })).toBeVisible()
  setting.currentSQS!.title.setValue('A lot')
  selectQuery(setting, 1)
  await waitForFilter(setting)
  expect(getSavedConfig(setting).queries[0]!.popup!.title).toBe('A lot')
})

test('a query for a layer of the map starts with the map’s filter, and one for a table has no symbol', async () => {
  const setting = await open()
  const requests = setting.map.getLayer('requests') as FeatureLayer
  requests.setDefinitionExpression("STATUS = 'new'")
  const addQuery = async (name: string) => {
    const { length } = setting.queryList.getRows()
    await pressButton(nls.addNew)
    await userEvent.click(page.getByRole('treeitem', { name, exact: true }))
    await pressButton('OK')
    await expect.poll(() => setting.queryList.getRows().length).toBe(length + 1)
    // Wait until the dialog has closed.
    await expect.poll(() => page.getByRole('dialog').elements()).toHaveLength(0)
  }
  await addQuery('Citizen Requests')
  await waitForFilter(setting)
  await addQuery('Comments on Requests')
  await expect.poll(() => setting.currentSQS?.objectIdField.value).toBeTruthy()
  const [layer, table] = getSavedConfig(setting).queries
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
  expect(getSavedConfig(setting).queries).toHaveLength(1)
})

test('results can be sorted by several fields, each of which can be used only once', async () => {
  const setting = await open(createQuery('First', parcels))
  await waitForFilter(setting)
  await userEvent.click(page.getByRole('tab', { name: nls.resultsSetting }))
  await pressButton(nls.setSortingFields)
  await pressButton(nls.addSorting)
  const getTips = () =>
    [...document.querySelectorAll('.simple-table-cell.sortTip')].map((cell) => cell.textContent)
  expect(getTips()).toEqual([nls.sortBy, nls.thenBy, nls.thenBy])
  await userEvent.click(document.querySelector('.kesto-query-setting-sort-fields [data-action="delete"]')!)
  expect(getTips()).toEqual([nls.sortBy, nls.thenBy])
  await pressButton('OK')
  await expect
    .poll(() => getSavedConfig(setting).queries[0]!.orderByFields)
    .toEqual(['ZONE ASC', 'OBJECTID ASC'])
})
