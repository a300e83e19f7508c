import type CorvaneMap from 'corvane/map'
import openWebMap from 'kesto/openWebMap.fixture'
import holdRequests from 'toolkit/holdRequests.fixture'
import trackRequests from 'toolkit/trackRequests.fixture'
import { expect, inject, it, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import type { ChartTask } from './ChartConfig'
import { fieldsOf } from './ChartConfig'
import Parameters from './common/Parameters'
import palettes from './common/palettes'
import createChartData from './createChartData'
import createChartItems from './createChartItems'
import completeChart from './defaults'
import getPopupFormats from './getPopupFormats'
import nls from './nls/strings.json'
import ValueFormatter, { type LayerDefinition } from './ValueFormatter'
import VersionManager from './VersionManager'
import type Widget from './Widget'

const server = `${inject('services')}/server/rest/services`
const land = `${server}/Planning/LandAndBuildings/MapServer`

const layer: LayerDefinition = {
  fields: [
    { name: 'KIND', alias: 'Kind', type: 'corvaneFieldTypeString' },
    {
      name: 'CODE',
      type: 'corvaneFieldTypeSmallInteger',
      domain: { type: 'codedValue', codedValues: [{ code: 1, name: 'One' }] },
    },
    { name: 'DAY', alias: 'Day', type: 'corvaneFieldTypeDate' },
    { name: 'SIZE', alias: 'Size', type: 'corvaneFieldTypeDouble' },
    { name: 'COUNT', type: 'corvaneFieldTypeInteger' },
  ],
}
const features = [
  { KIND: 'b', CODE: 2, DAY: 1_000_000_000_000, SIZE: 0.1, COUNT: 5 },
  { KIND: 'a', CODE: 1, DAY: 999_999_999_999, SIZE: 0.2, COUNT: null },
  { KIND: 'b', CODE: null, DAY: -1, SIZE: 1.7, COUNT: 8 },
  { KIND: null, CODE: 1, DAY: null, SIZE: null, COUNT: 1 },
].map((attributes) => ({ attributes }))
const formatter = new ValueFormatter(layer, features)

function getItems(task: Partial<ChartTask>, records = features) {
  const items = createChartItems({ url: '', name: '', mode: 'count', ...task }, records, formatter)
  return items.map(({ category, values, features: { length } }) => [category, ...values, length])
}

test('numbers are shown in the field’s own format', () => {
  const built = { name: 'BUILT', type: 'corvaneFieldTypeInteger', format: { digitSeparator: false } }
  const share = { ...built, name: 'SHARE', type: 'corvaneFieldTypeDouble' }
  const shares = [8.5, 12.75].map((SHARE) => ({ attributes: { SHARE } }))
  const formatter = new ValueFormatter(
    { fields: [built, { ...built, name: 'COUNT', format: null }, share] },
    shares,
  )
  expect(formatter.category('SHARE', 8.5)).toBe('8.5')
  expect(['BUILT', 'COUNT'].map((name) => formatter.value(name, 1961))).toEqual(['1961', '1,961'])
})

test('dates with the same text share one bar', () => {
  const byYear = new ValueFormatter(layer, [], { DAY: { dateFormat: 'year' } })
  const days = [new Date(2020, 5, 1), new Date(2020, 11, 31), new Date(2021, 0, 1)].map(Number)
  const records = days.map((DAY) => ({ attributes: { DAY } }))
  const items = createChartItems({ url: '', name: '', mode: 'count', categoryField: 'DAY' }, records, byYear)
  expect(items.map(({ category, values }) => [byYear.category('DAY', category!), ...values])).toEqual([
    ['2020', 2],
    ['2021', 1],
  ])
})

test.each<[Partial<ChartTask>, unknown[]]>([
  [
    { mode: 'count', categoryField: 'KIND' },
    [
      ['a', 1, 1],
      ['b', 2, 2],
      [null, 1, 1],
    ],
  ],
  [
    { mode: 'count', categoryField: 'KIND', sortOrder: 'des' },
    [
      ['b', 2, 2],
      ['a', 1, 1],
      [null, 1, 1],
    ],
  ],
  // Features without a number are counted, but the mode "category" leaves them out.
  [
    { mode: 'count', categoryField: 'CODE' },
    [
      [1, 2, 2],
      [2, 1, 1],
      [null, 1, 1],
    ],
  ],
  [
    { mode: 'category', categoryField: 'CODE', valueFields: ['COUNT'], operation: 'sum' },
    [
      [1, 1, 2],
      [2, 5, 1],
    ],
  ],
  [
    { mode: 'category', categoryField: 'KIND', valueFields: ['SIZE', 'COUNT'], operation: 'average' },
    [
      ['a', 0.2, 0, 1],
      ['b', 0.9, 6.5, 2],
      [null, 0, 1, 1],
    ],
  ],
  [
    { mode: 'category', categoryField: 'KIND', valueFields: ['SIZE'], operation: 'median' },
    [
      ['a', 0, 1],
      ['b', 0, 2],
      [null, 0, 1],
    ],
  ],
  // Dates are sorted by time: before and after 1970, and around September 2001, when their numbers got another digit.
  [
    { mode: 'feature', labelField: 'DAY', valueFields: ['COUNT'] },
    [
      [-1, 8, 1],
      [999_999_999_999, null, 1],
      [1_000_000_000_000, 5, 1],
      [null, 1, 1],
    ],
  ],
  [
    { mode: 'field', valueFields: ['SIZE', 'COUNT'], operation: 'sum' },
    [
      ['SIZE', 2, 4],
      ['COUNT', 14, 4],
    ],
  ],
  [
    { mode: 'field', valueFields: ['COUNT', 'SIZE'], operation: 'max' },
    [
      ['COUNT', 8, 4],
      ['SIZE', 1.7, 4],
    ],
  ],
  [{ mode: 'field', valueFields: ['COUNT'], operation: 'min' }, [['COUNT', 1, 4]]],
  [{ mode: 'field', valueFields: ['COUNT'], operation: 'average' }, [['COUNT', 4.67, 4]]],
])('the configuration %j results in the expected chart items', (task, items) => {
  expect(getItems(task)).toEqual(items)
})

test.each([
  ['feature', ['POP', 'AREA', 'NAME']],
  ['category', ['POP', 'AREA', 'KIND']],
  ['count', ['KIND']],
  ['field', ['POP', 'AREA']],
] as const)('a chart by %s requests only the fields that it needs', (mode, names) => {
  const task = { url: '', name: '', labelField: 'NAME', categoryField: 'KIND', valueFields: ['POP', 'AREA'] }
  expect(fieldsOf({ ...task, mode })).toEqual(names)
})

test('descriptions of values use names of codes, aliases of fields, and the field’s decimals', () => {
  const describe = (kind: 'column' | 'pie', task: Partial<ChartTask>) => {
    const fullTask: ChartTask = { url: '', name: 'Sizes', mode: 'count', ...task }
    const data = createChartData(
      kind,
      fullTask,
      createChartItems(fullTask, features, formatter),
      formatter,
      nls,
      {},
    )
    return data.formatTooltip!({ category: 0, series: 0 })
  }
  const byCode = { categoryField: 'CODE', valueFields: ['COUNT', 'SIZE'], operation: 'sum' }
  expect(describe('column', { ...byCode, mode: 'category' })).toEqual(['Category : One', 'COUNT : 1'])
  // A pie shows the last field.
  expect(describe('pie', { ...byCode, mode: 'category' })).toEqual(['Category : One', 'Size : 0.2', '66.7%'])
  expect(describe('pie', byCode)).toEqual(['CODE : One', 'Count : 2', '50.0%'])
  expect(describe('column', { ...byCode, mode: 'field' })).toEqual(['COUNT : 14'])
})

test.each([
  [
    'whole numbers',
    [
      [10, 11],
      [8, 9, 9],
    ],
    ['10.5', '8.67'],
  ],
  ['numbers with one decimal', [[8.1, 8.2, 8.2], [8.2]], ['8.17', '8.2']],
  ['densities of a few places in a large country', [[2e-7, 4e-7], [4e-7]], ['0.0000003', '0.0000004']],
  [
    'equal averages',
    [
      [0.1, 0.2],
      [0.2, 0.1],
    ],
    ['0.2', '0.2'],
  ],
])('averages have enough decimals to tell different ones apart: %s', (_, groups, expected) => {
  const records = groups.flatMap((sizes, KIND) =>
    sizes.map((SIZE) => ({ attributes: { KIND: `${KIND}`, SIZE } })),
  )
  const formatter = new ValueFormatter(layer, records)
  const task: ChartTask = {
    ...{ url: '', name: '', mode: 'category', categoryField: 'KIND', valueFields: ['SIZE'] },
    operation: 'average',
  }
  const data = createChartData('column', task, createChartItems(task, records, formatter), formatter, nls, {})
  const descriptions = expected.map((_, category) => data.formatTooltip!({ category, series: 0 })[1])
  expect(descriptions).toEqual(expected.map((text) => `Size : ${text}`))
})

test.each([
  [0, 'Size : 2'],
  [3, 'Size : 1.667'],
])('averages have as many decimals as the map’s author has set: %i', (places, expected) => {
  const records = [1, 2, 2].map((SIZE) => ({ attributes: { KIND: 'a', SIZE } }))
  const formatter = new ValueFormatter(layer, records, { SIZE: { places } })
  const task: ChartTask = {
    ...{ url: '', name: '', mode: 'category', categoryField: 'KIND', valueFields: ['SIZE'] },
    operation: 'average',
  }
  const data = createChartData('column', task, createChartItems(task, records, formatter), formatter, nls, {})
  expect(data.formatTooltip!({ category: 0, series: 0 })[1]).toBe(expected)
})

test('the decimals in a web map’s pop-ups are found by the layer’s URL', () => {
  const infos = (places: number) => ({ fieldInfos: [{ fieldName: 'SIZE', format: { places } }] })
  const layers = [
    { url: null },
    { url: 'https://a.test/Land/MapServer/1', popupInfo: infos(1) },
    { url: 'http://a.test/Land/MapServer/', layers: [{ id: 10, popupInfo: infos(0) }] },
    { url: '/Towns/MapServer/3', popupInfo: infos(2) },
  ]
  const getDecimalPlaces = (url: string) => getPopupFormats(url, layers)['SIZE']?.places
  expect(getDecimalPlaces('http://a.test/Land/MapServer/1/')).toBe(1)
  expect(getDecimalPlaces('https://a.test/Land/MapServer/10')).toBe(0)
  expect(getDecimalPlaces(`${location.origin}/towns/MapServer/3?token=a`)).toBe(2)
  expect(getDecimalPlaces('https://a.test/Land/MapServer/2')).toBeUndefined()
})

test('a chart’s missing settings get the defaults that its settings page shows', () => {
  const task: ChartTask = { url: '', name: '', mode: 'category', valueFields: ['COUNT'] }
  const completed = completeChart(task, {
    ...layer,
    displayField: 'KIND',
    geometryType: 'corvaneGeometryPolygon',
  })
  expect(getItems(completed)).toEqual([
    ['a', 0, 1],
    ['b', 13, 2],
    [null, 1, 1],
  ])
  expect(completed.symbol).toMatchObject({ type: 'corvaneSFS' })
})

test('charts from the first version get settings for each chart type', () => {
  const upgrade = (task: object) => {
    const charts = [{ url: '', name: '', ...task }] as unknown as ChartTask[]
    return new VersionManager().upgrade({ charts }, null, '1.4').charts[0]!
  }
  const axes = { horizontalAxis: true, verticalAxis: true }
  const old = { mode: 'category', valueFields: ['A', 'B'], types: ['column', 'pie'], colors: ['#ff0000'] }
  expect(upgrade(old)).toEqual({
    url: '',
    name: '',
    mode: 'category',
    valueFields: ['A', 'B'],
    column: { ...axes, colors: palettes.c1 },
    pie: { label: true, colors: palettes.c1 },
  })
  expect(upgrade({ ...old, mode: 'count', types: ['bar'] }).bar).toEqual({ ...axes, colors: ['#ff0000'] })
  const current = { mode: 'count', pie: { label: false } }
  expect(upgrade(current)).toMatchObject(current)
})

test.each([
  ['column', { colors: palettes.c3.map((color) => color.toUpperCase()) }, { colors: palettes.c3 }],
  ['column', { colors: ['#ff0000', '#00ff00'] }, { colors: palettes.c1 }],
  ['bar', { colors: ['#ff0000'], horizontalAxis: false }, { colors: ['#ff0000'], horizontalAxis: false }],
  ['pie', { colors: ['#ff0000'], label: false }, { colors: palettes.c1, label: false }],
] as const)('the options of a %s chart turn %j into complete settings', (type, config, record) => {
  const parameters = new Parameters({ type, config: structuredClone(config) as object, nls })
  const axes = { horizontalAxis: true, verticalAxis: true }
  expect(parameters.getConfig()).toEqual(type === 'pie' ? record : { ...axes, ...record })
  parameters.destroy()
})

// The widget

const task: ChartTask = {
  url: `${land}/6`,
  name: '<b>Land</b> by zone',
  mode: 'count',
  categoryField: 'ZONE',
  filter: { expr: '1=1' },
  column: { colors: ['#5d9cd3'] },
  pie: {},
}

async function open(...charts: ChartTask[]): Promise<{ widget: Widget; map: CorvaneMap }> {
  const map = await openWebMap('demonstration')
  return { map, widget: await openWidget<Widget>('Chart', { map, config: { charts } }) }
}

const pressButton = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))

it('charts more features than the service returns at once, and zooms to those of a column', async () => {
  // The layer has lost the column GONE since the chart was configured.
  const { widget, map } = await open({ ...task, mode: 'category', valueFields: ['LAND_VALUE', 'GONE'] })
  const moves = vi.spyOn(map, 'setExtent')
  await pressButton('Land by zone')
  await pressButton('APPLY')
  await expect.poll(() => widget.previewArgs?.featureSet.features.length).toBeGreaterThan(11_000)
  expect(map.graphicsLayerIds).toContain(widget.tempResultLayer!.id)
  const plot = widget.domNode.querySelector<HTMLElement>('.plot')!
  await expect.poll(() => plot.querySelectorAll('path').length).toBeGreaterThan(5)
  await expect.element(page.getByText('The layer no longer has the field “GONE”.')).toBeVisible()
  plot.focus()
  const layerCount = map.graphicsLayerIds.length
  await userEvent.keyboard('{ArrowRight}')
  expect(map.graphicsLayerIds).toHaveLength(layerCount + 1)
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => moves.mock.calls.length).toBe(2)
  await Promise.all(moves.mock.results.map(({ value }) => value))
  widget.onClose()
  expect(map.graphicsLayerIds).not.toContain(widget.tempResultLayer!.id)
})

it('shows nothing if the user leaves or closes a chart while its features are loading', async () => {
  const { widget, map } = await open(task)
  const moves = vi.spyOn(map, 'setExtent')
  const options = widget.domNode.querySelector<HTMLElement>('[data-attach-point=chartParams]')!
  await pressButton('Land by zone')
  const releaseRequests = holdRequests(/\/query/)
  const waitForResponses = trackRequests()
  for (const leave of [() => pressButton('Back'), () => pressButton('Clear'), async () => widget.onClose()]) {
    await pressButton('APPLY')
    await expect.element(page.getByText('Loading')).toBeVisible()
    await leave()
    expect(options.hidden).toBe(false)
    await expect.element(page.getByText('Loading')).not.toBeInTheDocument()
  }
  releaseRequests()
  await waitForResponses()
  expect([widget.previewArgs, widget.tempResultLayer]).toEqual([null, null])
  expect(moves).not.toHaveBeenCalled()
})

it('shows a message if the area, features, or service is missing', async () => {
  const failing = land.replace('/server/', '/switch/status:503/server/')
  const { widget } = await open(
    { ...task, name: 'None', filter: { expr: '1=0' } },
    { ...task, name: 'Lost', categoryField: 'GONE' },
    { ...task, name: 'Broken', url: `${failing}/6` },
    { ...task, name: 'Refused', url: `${land.replace('/server/', '/switch/error:403/server/')}/6` },
  )
  await pressButton('Broken')
  await expect.element(page.getByText('Query failed.')).toBeVisible()
  await pressButton('Refused')
  await expect.element(page.getByText('You do not have permissions to access this service.')).toBeVisible()
  await pressButton('None')
  await userEvent.click(page.getByLabelText('Use spatial filter to limit features'))
  await userEvent.click(page.getByLabelText('Only features intersecting a user-defined area'))
  await pressButton('APPLY')
  await expect.element(page.getByText('Please specify spatial filter for this task.')).toBeVisible()
  await pressButton('OK')
  await userEvent.click(page.getByLabelText('Only features intersecting the current map area'))
  await pressButton('APPLY')
  await expect.element(page.getByText('No feature found.')).toBeVisible()
  expect(widget.tempResultLayer!.graphics).toEqual([])

  await pressButton('Clear')
  await pressButton('Back')
  await pressButton('Lost')
  const lost = page.getByText('The layer no longer has the field “GONE”.')
  await expect.element(lost).toBeVisible()
  await pressButton('None')
  await expect.element(lost).not.toBeInTheDocument()
})

test.each([
  [{ charts: [] }, 'No chart task was configured for this widget.'],
  [{ charts: null }, 'Invalid configuration.'],
])('the configuration %j shows the message "%s"', async (config, text) => {
  await openWidget('Chart', { map: await openWebMap('demonstration'), config })
  await expect.element(page.getByText(text)).toBeVisible()
})
