import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import freshPage from 'kesto/testPage'
import { beforeEach, expect, inject, it, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import type { ChartTask } from '../ChartConfig'
import DataFields from './DataFields'
import { type ChartEntry, createFilter, refreshClause } from './entries'
import texts from './nls/strings.json'
import type Setting from './Setting'

const server = `${inject('services')}/server/rest/services`
const land = `${server}/Planning/LandAndBuildings/MapServer`
const trees = `${land}/3`
const axes = { horizontalAxis: true, verticalAxis: true }

const stored: ChartEntry = {
  url: trees,
  filter: { expr: '1=1' },
  name: 'Trees',
  mode: 'count',
  categoryField: 'SPECIES',
  bar: { colors: ['#123456'] },
}

beforeEach(() => {
  vi.restoreAllMocks()
})

async function open(...charts: object[]): Promise<Setting> {
  const map = await openWebMap('demonstration')
  return openSetting<Setting>('Chart', { map, config: { charts }, width: 780, height: 440 })
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const clickCheckBox = (name: string) => userEvent.click(page.getByRole('checkbox', { name, exact: true }))
const waitForChart = (setting: Setting) =>
  expect.poll(() => setting.domNode.querySelectorAll('.live-preview .plot path').length).toBeGreaterThan(3)

const modes: [ChartTask['mode'], () => Promise<unknown>, object][] = [
  [
    'count',
    async () => {
      await userEvent.click(page.getByText('Count by category'))
      await userEvent.selectOptions(page.getByLabelText('Category field'), 'Status')
    },
    { categoryField: 'STATUS', sortOrder: 'asc' },
  ],
  [
    'category',
    async () => {
      await userEvent.click(page.getByText('Values by category'))
      await userEvent.selectOptions(page.getByLabelText('Category field'), 'Type')
      await userEvent.selectOptions(page.getByLabelText('Summarize values by'), 'Maximum')
      await clickCheckBox('Priority (1 to 5)')
      await userEvent.click(button('Ascending'))
      await userEvent.click(page.getByRole('radio', { name: 'Descending' }))
    },
    { categoryField: 'KIND', operation: 'max', valueFields: ['PRIORITY'], sortOrder: 'des' },
  ],
  [
    'feature',
    async () => {
      await userEvent.selectOptions(page.getByLabelText('Label field'), 'OBJECTID')
      await clickCheckBox('Priority (1 to 5)')
    },
    { labelField: 'OBJECTID', valueFields: ['PRIORITY'], sortOrder: 'asc' },
  ],
  [
    'field',
    async () => {
      await userEvent.click(page.getByText('Values by field'))
      await clickCheckBox('Type')
      await clickCheckBox('Priority (1 to 5)')
      await userEvent.click(button(texts.moveUp))
    },
    { operation: 'sum', valueFields: ['PRIORITY', 'KIND'] },
  ],
]

test.each(modes)(
  'a chart by %s can be set up, is drawn, and is restored as it was saved',
  async (mode, setUp, expected) => {
    const setting = await open()
    await userEvent.click(button('Add chart'))
    await userEvent.click(page.getByRole('treeitem', { name: 'Citizen Requests' }))
    await userEvent.click(button('OK'))
    await setUp()
    await expect.element(page.getByText(texts.setChartTypeTip)).toBeVisible()
    for (const kind of ['Columns', 'Pie']) await clickCheckBox(kind)
    await waitForChart(setting)

    const { charts } = getSavedConfig(setting)
    const common = [
      'url',
      'filter',
      'name',
      'description',
      'mode',
      'symbol',
      'highLightColor',
      'column',
      'pie',
    ]
    expect(Object.keys(charts![0]!)).toEqual([...common, ...Object.keys(expected)])
    expect(charts).toMatchObject([
      {
        url: expect.stringMatching(/CitizenRequests\/FeatureServer\/0$/),
        name: 'Citizen Requests',
        mode,
        filter: { logicalOperator: 'AND', parts: [], expr: '1=1' },
        symbol: { type: 'corvaneSMS' },
        column: { colors: ['#5d9cd3'], ...axes },
        pie: { label: true },
        ...expected,
      },
    ])

    const text = JSON.stringify(charts)
    setting.setConfig({ charts: JSON.parse(text) })
    const title = page.getByRole('textbox', { name: 'Title' })
    await userEvent.fill(title, 'Other')
    await expect.element(page.getByRole('rowheader', { name: 'Other', exact: true })).toBeVisible()
    await userEvent.fill(title, 'Citizen Requests')
    expect(JSON.stringify(getSavedConfig(setting).charts)).toBe(text)
  },
)

it('authors can’t leave an incomplete chart, and a message says what is missing', async () => {
  const setting = await open(stored, { ...stored, name: 'More' })
  await waitForChart(setting)
  await clickCheckBox('Bars')
  const message = page.getByRole('alertdialog', { name: texts.setChartTypeTip })
  const closeMessage = async () => {
    await expect.element(message).toBeVisible()
    await userEvent.keyboard('{Enter}')
    expect(message.elements()).toEqual([])
  }
  await userEvent.click(page.getByText('More', { exact: true }))
  await closeMessage()
  expect(setting.table.selectedRow).toBe(setting.table.getRows()[0])
  expect(setting.getConfig()).toBe(false)
  await closeMessage()
  setting.table.deleteRow(setting.current!.row)
  expect(setting.current).toBeNull()
  expect(getSavedConfig(setting).charts).toEqual([{ ...stored, name: 'More' }])
})

it('charts that weren’t changed or whose service is down are saved as they were', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const down = {
    ...stored,
    url: trees.replace('/server/', '/switch/status:503/server/'),
    theirs: { kept: 1 },
  }
  // Authors can't select a pie chart for two fields, but a stored one is kept. It shows one of them.
  const odd = { theirs: 1, ...stored, mode: 'category', valueFields: ['TRUNK_CM', 'HEIGHT_M'], pie: {} }
  const setting = await open(down, odd)
  await expect.element(button('Try again')).toBeVisible()
  await userEvent.click(setting.table.getRows()[1]!)
  await waitForChart(setting)
  expect(JSON.stringify(getSavedConfig(setting).charts)).toBe(JSON.stringify([down, odd]))
})

it('charts of a table get a default symbol', async () => {
  const setting = await open()
  expect(getSavedConfig(setting).charts).toEqual([])
  const definition = await (await fetch(`${land}/8?f=json`)).json()
  setting.setConfig({ charts: [stored] })
  const { panel } = setting.current!
  panel.setNewLayerDefinition('Inspections', `${land}/8`, definition, null, "RESULT = 'Passed'")
  await userEvent.click(page.getByText('Count by category'))
  await clickCheckBox('Lines')
  expect(getSavedConfig(setting).charts).toMatchObject([
    {
      name: 'Inspections',
      categoryField: 'KIND',
      symbol: { type: 'corvaneSMS' },
      filter: { expr: "RESULT = 'Passed'", parts: [{ fieldObj: { name: 'RESULT' } }] },
    },
  ])
})

test('where clauses are updated from the filter’s comparisons, unless these can’t be read', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const fields = [{ name: 'SIZE', type: 'corvaneFieldTypeInteger' }]
  const filter = createFilter('SIZE > 5', trees, fields)
  const clauseOf = (changes: object) =>
    refreshClause({ ...stored, filter: { ...changes, expr: 'OLD = 1' } }).filter!.expr
  expect(clauseOf(filter)).toBe('SIZE > 5')
  expect(clauseOf({ ...filter, parts: [{ operator: 'none' }] })).toBe('OLD = 1')
  expect(clauseOf({ ...filter, parts: [] })).toBe('OLD = 1')
  // This clause can't be expressed as a comparison.
  expect(createFilter('SIZE % 2 = 1', trees, fields)).toMatchObject({ parts: [], expr: 'SIZE % 2 = 1' })
})

test('fields can be selected and moved', async () => {
  const list = new DataFields(texts).placeAt(freshPage())
  const onChange = vi.fn()
  list.on('change', onChange)
  list.setFields(['a', 'b', 'c'].map((name) => ({ name, alias: name.toUpperCase() })))
  list.selectFields(['c', 'gone', 'a'])
  expect(list.getSelectedFieldNames()).toEqual(['c', 'a'])
  const count = onChange.mock.calls.length
  await userEvent.click(page.getByText('A', { exact: true }))
  await userEvent.click(button(texts.moveUp))
  expect(list.getSelectedFieldNames()).toEqual(['a', 'c'])
  expect(onChange).toHaveBeenCalledTimes(count)
  await clickCheckBox('A')
  expect(list.getSelectedFieldNames()).toEqual(['c'])
  // No field is highlighted now.
  await expect.element(button(texts.moveDown)).toBeDisabled()
  list.destroy()
})
