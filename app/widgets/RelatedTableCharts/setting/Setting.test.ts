import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import stored from '../example.fixture'
import type { ChartEntry } from '../RelatedTableChartsConfig'
import type Setting from './Setting'

const [budget, votes] = stored.charts as [ChartEntry, ChartEntry]

async function open(config: object = stored): Promise<Setting> {
  const map = await openWebMap('districts')
  document.getElementById(kestoConfig.mainPageId)!.style.height = '700px'
  return openSetting<Setting>('RelatedTableCharts', {
    map,
    width: 780,
    height: 460,
    config: structuredClone(config) as Record<string, unknown>,
  })
}

const getChart = (name: string) => page.getByRole('row', { name })
const getField = (name: string) => page.getByLabelText(name, { exact: true })
const waitForValues = () => expect.element(page.getByText('Main Street')).toBeVisible()

test('looking at charts and settings doesn’t change what is saved', async () => {
  const setting = await open({ ...stored, later: 1 })
  expect(getSavedConfig(setting)).toMatchObject({ ...stored, later: 1 })
  await userEvent.click(getChart('Votes in 2025'))
  // The chart's colors are still loading.
  expect(getSavedConfig(setting)).toMatchObject({ ...stored, later: 1 })
  await waitForValues()
  expect(getSavedConfig(setting)).toMatchObject({ ...stored, later: 1 })
  await userEvent.click(page.getByText('General settings').first())
  expect(getSavedConfig(setting)).toMatchObject({ ...stored, later: 1 })
})

test('selecting a color, or a field with the keyboard, also selects the matching color option', async () => {
  const setting = await open({ charts: [votes] })
  const getColor = () => getSavedConfig(setting).charts![0]!.chartConfig.chartColor
  await userEvent.click(page.getByRole('button', { name: 'Single color' }))
  expect(getColor()!.colorType).toBe('SingleColor')
  await userEvent.keyboard('{Escape}')
  await userEvent.selectOptions(page.getByRole('combobox', { name: 'Color by field value' }), 'ELECTION')
  expect(getColor()!.colorType).toBe('ColorByFieldValue')
})

test('colors by value are kept if the values can’t be loaded', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const broken = structuredClone(votes)
  broken.layerDetails.relatedLayerInfo.url = `${inject('services')}/switch/error:500/server/rest/services/Districts/MapServer/2`
  const setting = await open({ charts: [broken] })
  await expect.element(page.getByText('No values were found for the selected field.')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  expect(getSavedConfig(setting).charts).toMatchObject([broken])
})

test('a chart can be set up with fields in its texts, a theme, and a type', async () => {
  const setting = await open({ charts: [budget] })
  await userEvent.fill(getField('Section title'), 'Money')
  await expect.element(getChart('Money')).toBeVisible()
  const title = getField('Chart title').element() as HTMLInputElement
  title.value = 'In '
  title.setSelectionRange(0, 2)
  await userEvent.click(page.getByRole('button', { name: 'Insert field' }).first())
  await userEvent.click(page.getByRole('menuitem', { name: 'Name {NAME}' }))
  await userEvent.click(page.getByText('Pie chart'))
  expect(getField('X-axis title').query()?.checkVisibility() ?? false).toBe(false)
  await userEvent.click(page.getByRole('button', { name: 'WatersEdge' }))
  await userEvent.click(page.getByRole('option', { name: 'PlotKit.green' }))
  const { charts } = getSavedConfig(setting)
  expect(charts![0]!.chartConfig).toEqual({
    ...budget.chartConfig,
    sectionTitle: 'Money',
    chartTitle: '{NAME} ',
    chartType: 'PieChart',
    chartColor: {
      colorType: 'ColorByTheme',
      colorInfo: { themeName: 'PlotKit.green', className: 'widgets/RelatedTableCharts/themes/PlotKit/green' },
    },
  })
  await userEvent.click(page.getByRole('tab', { name: 'Layout' }))
  await expect.element(page.getByText('{TOTAL %}').first()).toBeInTheDocument()
})

test('setting a color for one selected value changes all selected values', async () => {
  const setting = await open({ charts: [votes] })
  await waitForValues()
  for (const name of ['Free List', 'Main Street'])
    await userEvent.click(page.getByRole('button', { name, exact: true }))
  await userEvent.click(page.getByRole('button', { name: 'Color: Main Street' }))
  const hex = page.getByRole('dialog').getByRole('textbox').first()
  await userEvent.fill(hex, '#ff0000')
  await userEvent.keyboard('{Enter}')
  const color = getSavedConfig(setting).charts![0]!.chartConfig.chartColor!.colorInfo as {
    layerFieldValues: Record<string, string>
  }
  expect(color.layerFieldValues).toMatchObject({
    'Free List': '#ff0000',
    'Main Street': '#ff0000',
    'Green Prairie': '#4d9a4a',
  })
})

test('a new chart starts with the selected layer and its related table', async () => {
  const setting = await open({})
  expect(getSavedConfig(setting).charts).toEqual([])
  await userEvent.click(page.getByRole('button', { name: 'Add chart' }))
  const ok = page.getByRole('button', { name: 'OK' })
  await expect.element(ok).toBeDisabled()
  await userEvent.click(page.getByTitle('Select a layer'))
  const treeItem = page.getByRole('tree').getByText('Districts')
  await userEvent.click(treeItem)
  await expect.poll(() => treeItem.elements()).toHaveLength(2)
  await userEvent.click(treeItem.last())
  await expect.element(page.getByRole('option', { name: 'Votes' })).toBeInTheDocument()
  await userEvent.selectOptions(page.getByLabelText('Select related table'), 'Votes')
  await userEvent.click(ok)
  const [chart] = getSavedConfig(setting).charts!
  expect(chart).toMatchObject({
    layerDetails: {
      polygonLayerInfo: { geometryType: 'polygon', supportsDistinct: true, layerId: '0', title: 'Districts' },
      relatedLayerInfo: { relationShipId: 1, layerId: 2, title: 'Votes' },
    },
    chartConfig: {
      sectionTitle: 'Districts',
      chartType: 'BarChart',
      dataSeriesField: 'DISTRICT_NO',
      labelField: 'corvaneCTEmptyOption',
      chartColor: { colorType: 'SingleColor' },
    },
  })
})

test('invalid settings are rejected with a message, and can be corrected', async () => {
  const setting = await open()
  await userEvent.fill(getField('Section title'), ' ')
  expect(setting.getConfig()).toBe(false)
  await expect.element(page.getByRole('alertdialog').getByText('Enter a section title.')).toBeVisible()
  await userEvent.click(page.getByRole('button', { name: 'OK' }))
  // The dialog fades out.
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  await userEvent.fill(getField('Section title'), 'Budget')

  await userEvent.click(page.getByRole('button', { name: 'General settings' }))
  await userEvent.fill(getField('Refresh interval'), '1441')
  await userEvent.click(getChart('Votes in 2025'))
  expect(setting.getConfig()).toBe(false)
  await userEvent.click(page.getByRole('button', { name: 'OK' }))
  await userEvent.fill(getField('Refresh interval'), '1440')
  expect(getSavedConfig(setting).generalSettings).toEqual({
    symbol: { graphicLocationSymbol: null },
    refreshInterval: 1440,
  })
})
