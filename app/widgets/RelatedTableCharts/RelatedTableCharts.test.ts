import config from 'corvane/config'
import Point from 'corvane/geometry/Point'
import type CorvaneMap from 'corvane/map'
import openWebMap from 'kesto/openWebMap.fixture'
import trackRequests from 'toolkit/trackRequests.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget, { openSetting } from '../openWidget.fixture'
import ChartLayout from './ChartLayout'
import createChartData from './createChartData'
import completeChart from './defaults'
import example from './example.fixture'
import fillTokens from './fillTokens'
import nls from './nls/strings.json'
import type RelatedTableChartsConfig from './RelatedTableChartsConfig'
import type { ChartConfig, ChartEntry } from './RelatedTableChartsConfig'
import type Setting from './setting/Setting'
import type Widget from './Widget'

const services = inject('services')
config.defaults.geocodeService = `${services}/server/rest/services/World/GeocodeServer`
const { charts } = example

test.each([
  ['{NAME} spends', 'Downtown spends'],
  ['{NONE}{EMPTY}', ''],
  ['{ZERO} of {BIG}', '0 of 12,000'],
  ['{NAME}} and {NAME', 'Downtown} and {NAME'],
  ['{a {NAME}', '{a Downtown'],
])('with its tokens replaced, the text "%s" becomes "%s"', (text, filled) => {
  const attributes = { NAME: 'Downtown', EMPTY: null, ZERO: 0, BIG: 12_000 }
  expect(fillTokens(text, attributes, [])).toBe(filled)
})

function createData(chartConfig: Partial<ChartConfig>, values: [unknown, unknown][], type = '') {
  const entry = structuredClone(charts[0]!)
  entry.layerDetails.relatedLayerInfo.fields = [{ name: 'LABEL', type }]
  entry.chartConfig = { sectionTitle: '', dataSeriesField: 'VALUE', ...chartConfig }
  return createChartData(
    entry,
    values.map(([LABEL, VALUE]) => ({ attributes: { LABEL, VALUE } })),
  )
}

test('bars are sorted by label, or keep their order if there are no labels', () => {
  const getLabels = (values: unknown[], type?: string) => {
    const pairs = values.map((value): [unknown, unknown] => [value, 1])
    return createData({ labelField: 'LABEL' }, pairs, type).chartLabels.map(
      ({ value, text }) => `${value} ${text}`,
    )
  }
  expect(getLabels([10, null, 9, 0])).toEqual(['1 0', '2 9', '3 10', '4 '])
  expect(getLabels(['b', 'Ä', 'a10', 'a9'])).toEqual(['1 Ä', '2 a9', '3 a10', '4 b'])
  const days = [Date.UTC(2025, 4, 6, 17), Date.UTC(1969, 4, 6, 17), Date.UTC(2001, 4, 6, 17)]
  expect(getLabels(days, 'corvaneFieldTypeDate')).toEqual(['1 5/6/1969', '2 5/6/2001', '3 5/6/2025'])
  const unsorted = createData({}, [
    ['b', 5],
    ['a', null],
  ])
  expect(unsorted.chartSeries.map(({ y, text }) => [y, text])).toEqual([
    [5, ''],
    [null, ''],
  ])
})

test('a chart has a single color, the colors of a theme, or a color for each value', () => {
  const values: [unknown, unknown][] = [
    ['a', 1],
    ['toString', 2],
  ]
  const createColored = (colorType: string, colorInfo: unknown) =>
    createData({ chartColor: { colorType, colorInfo } as ChartConfig['chartColor'] }, values)
  expect(createColored('SingleColor', '#123456').fill).toBe('#123456')
  expect(createColored('ColorByTheme', { themeName: 'PlotKit.red' }).selectedTheme).toHaveLength(6)
  expect(createColored('ColorByTheme', { themeName: 'Gone' }).selectedTheme).toBeUndefined()
  const byValue = createColored('ColorByFieldValue', {
    layerField: 'LABEL',
    layerFieldValues: { a: '#abcdef' },
  })
  expect(byValue.chartSeries.map(({ fill }) => fill)).toEqual(['#abcdef', '#9aa3ad'])
})

test.each([
  [0, 130],
  [5, 250],
  [6, 180],
])('a chart with %i bars is %i pixels high', (count, height) => {
  const chartData = createData({}, Array(count).fill(['', 1]))
  const layout = new ChartLayout(nls, { chartConfig: { sectionTitle: '', chartType: 'BarChart' }, chartData })
  layout.startup()
  expect(layout.domNode.querySelector<HTMLElement>('.corvaneCTChartContainer')!.style.blockSize).toBe(
    `${height}px`,
  )
  layout.destroy()
})

test('texts keep their HTML, but inserted values are escaped', () => {
  const selectedFeature = { attributes: { NAME: '<img src=x> & Co' } } as unknown as never
  const chartConfig = {
    sectionTitle: '',
    chartTitle: '<b>{NAME}</b>\nnow',
    description: '{GONE}',
    chartType: 'x',
  }
  const layout = new ChartLayout(nls, { chartConfig, chartData: createData({}, []), selectedFeature })
  layout.startup()
  const [title, chart, description] = layout.domNode.querySelector('.corvaneCTLabels')!.children
  expect(title!.innerHTML).toBe('<b>&lt;img src=x&gt; &amp; Co</b><br>now')
  expect(chart!.textContent).toBe('No features found')
  expect((description as HTMLElement).hidden).toBe(true)
})

// Locations in Downtown, in Haymarket, and on farmland outside of the town.
const locations = { downtown: [-96.7026, 40.8136], haymarket: [-96.7146, 40.8136], field: [-96.9, 40.8] }

async function open(config: object = {}, map?: CorvaneMap) {
  const testMap = map ?? (await openWebMap('districts'))
  const widget = await openWidget<Widget>('RelatedTableCharts', {
    map: testMap,
    config: { charts, ...config },
    appConfig: { portalUrl: `${services}/portal`, theme: { name: 'FoldableTheme', styles: ['blue'] } },
  })
  await vi.waitUntil(() => widget.finder.searchBox)
  return widget
}

function clickMap(map: CorvaneMap, location: number[]): void {
  const mapPoint = new Point(location as [number, number], { wkid: 4326 })
  const projected = mapPoint.spatialReference.equals(map.spatialReference) ? mapPoint : toMercator(mapPoint)
  map.emit('click', {
    mapPoint: projected,
    screenPoint: map.toScreen(projected),
    pointerType: 'mouse',
  } as never)
}

function toMercator({ x, y }: Point): Point {
  const radius = 6378137
  const north = Math.log(Math.tan(Math.PI / 4 + (y * Math.PI) / 360))
  return new Point((x * Math.PI * radius) / 180, north * radius, { wkid: 102100 })
}

const getTitle = () => document.querySelector('.corvaneCTLayoutHeaderTitle')?.textContent

test('a click shows the address of the location, and the charts of the district there', async () => {
  const widget = await open()
  const { map } = widget
  clickMap(map, locations.haymarket)
  await expect.poll(getTitle).toBe('Budget of Haymarket')
  await expect.element(page.getByText(/\d+ \w+ Street, Lincoln/)).toBeVisible()
  const paneTitle = page.getByRole('button', { name: 'Budget by year' })
  await expect.element(paneTitle).toHaveAttribute('aria-expanded', 'true')
  expect((paneTitle.element() as HTMLElement).style.borderColor).toBe('rgb(0, 95, 162)')

  // Open another chart with the keyboard. Both stay open for the next location.
  page.getByRole('button', { name: 'Votes in 2025' }).element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('How Haymarket voted')).toBeVisible()
  clickMap(map, locations.downtown)
  await expect.element(page.getByText('How Downtown voted')).toBeVisible()
  await expect.element(page.getByText('Budget of Downtown')).toBeVisible()

  clickMap(map, locations.field)
  await expect.element(page.getByText('No result found')).toBeVisible()
  expect(getTitle()).toBeUndefined()
})

test('charts of an earlier location that load late are ignored', async () => {
  const slow = structuredClone(charts.slice(0, 1))
  const info = slow[0]!.layerDetails.polygonLayerInfo
  // This delays the layer's description, the query for the farmland, and the records of Haymarket.
  info.url = `${services}/switch/late:1201,0,0/server/rest/services/Districts/MapServer/0`
  const { map } = await open({ charts: slow })
  const fetchSpy = vi.spyOn(window, 'fetch')
  const waitForResponses = trackRequests()
  clickMap(map, locations.field)
  clickMap(map, locations.haymarket)
  await vi.waitUntil(() => fetchSpy.mock.calls.some(([url]) => /RelatedRecords/.test(`${url}`)))
  clickMap(map, locations.downtown)
  await expect.poll(getTitle).toBe('Budget of Downtown')
  await waitForResponses()
  expect(getTitle()).toBe('Budget of Downtown')
})

test('a chart that fails to load shows an error, and can be tried again', async () => {
  const [good, bad] = structuredClone(charts)
  bad!.layerDetails.polygonLayerInfo.url = `${services}/switch/error:500/server/rest/services/Districts/MapServer/0`
  vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const widget = await open({ charts: [good, bad] })
  clickMap(widget.map, locations.downtown)
  await expect.poll(getTitle).toBe('Budget of Downtown')
  await expect.element(page.getByText('This chart could not be loaded.')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  widget.destroy()

  const { map } = await open({ charts: [bad] })
  clickMap(map, locations.downtown)
  await expect.element(page.getByText('The charts for this location could not be loaded.')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
})

test('the map shows only the layer of the open chart, and closing the widget restores the map', async () => {
  const map = await openWebMap('districts')
  const land = map.getLayer('land') as unknown as { visibleLayers: number[] }
  const streets = structuredClone(charts[0]!)
  streets.layerDetails.polygonLayerInfo = {
    url: `${services}/server/rest/services/Planning/LandAndBuildings/MapServer/4`,
  }
  const widget = await open({ charts: [charts[0], streets] }, map)
  const layers = map.graphicsLayerIds.length
  expect(map.showInfoWindowOnClick).toBe(false)
  clickMap(map, locations.downtown)
  await expect.poll(getTitle).toBe('Budget of Downtown')
  const getVisibleLayers = () => land.visibleLayers.filter((id) => id >= 0)
  await expect.poll(getVisibleLayers).toEqual([])
  // An empty list would show the default layers.
  expect(land.visibleLayers.length).toBeGreaterThan(0)
  widget.onClose()
  expect(getVisibleLayers()).toEqual([4])
  expect(map.showInfoWindowOnClick).toBe(true)
  expect(map.graphicsLayerIds).toHaveLength(layers - 1)
  expect(map.infoWindow.isShowing).toBe(false)
  clickMap(map, locations.haymarket)
  await new Promise((resolve) => setTimeout(resolve, 300))
  widget.onOpen()
  expect(getTitle()).toBe('Budget of Downtown')
  await expect.poll(getVisibleLayers).toEqual([])
})

test('a district can be found by name, and late suggestions don’t remove its charts', async () => {
  const widget = await open()
  const search = widget.finder.searchBox!.search
  expect(search.sources.map(({ name }) => name)).toEqual(['World', 'Districts - Districts'])
  search.activeSourceIndex = 1
  await userEvent.fill(search.inputNode, 'North Bottoms')
  await userEvent.keyboard('{Enter}')
  // The center of this district is in another one.
  await expect.poll(getTitle).toBe('Budget of North Bottoms')
  search.emit('suggest-results', {})
  expect(getTitle()).toBe('Budget of North Bottoms')
  await userEvent.fill(search.inputNode, 'North')
  await expect.poll(getTitle).toBeUndefined()
})

test('charts are refreshed regularly while the widget is open', async () => {
  const countRequests = () =>
    performance.getEntriesByType('resource').filter(({ name }) => name.includes('queryRelatedRecords')).length
  performance.clearResourceTimings()
  // The interval is in minutes: this is a third of a second.
  const widget = await open({ charts: [charts[0]], generalSettings: { refreshInterval: 0.005 } })
  clickMap(widget.map, locations.downtown)
  await expect.poll(countRequests).toBeGreaterThan(2)
  expect(getTitle()).toBe('Budget of Downtown')
  widget.onClose()
  const countLater = () => new Promise<number>((resolve) => setTimeout(() => resolve(countRequests()), 700))
  // Requests in progress may still finish.
  await expect.poll(async () => (await countLater()) - (await countLater())).toBe(0)
})

test('a refresh keeps the focus, and a new location gets its charts after a refresh that found nothing', async () => {
  const bold = structuredClone(charts.slice(0, 1))
  bold[0]!.chartConfig.sectionTitle = 'Budget <b>by</b> year'
  const widget = await open({ charts: bold })
  const refresh = () => (widget as unknown as { refresh(): Promise<void> }).refresh()
  clickMap(widget.map, locations.downtown)
  await expect.poll(getTitle).toBe('Budget of Downtown')
  const getPane = () => page.getByRole('button', { name: 'Budget by year' }).element() as HTMLElement
  // The button would drop spaces between several elements.
  expect(getPane().children).toHaveLength(1)
  getPane().focus()
  const before = getPane()
  await refresh()
  expect(getPane()).not.toBe(before)
  expect(document.activeElement).toBe(getPane())

  const { place } = widget.finder
  place!.setGeometry(new Point(locations.field as [number, number], { wkid: 4326 }))
  await refresh()
  expect(getTitle()).toBeUndefined()
  clickMap(widget.map, locations.haymarket)
  await expect.poll(getTitle).toBe('Budget of Haymarket')
  expect(getPane().className).toContain('corvaneCTChartHighlighted')
})

test('a message appears if no charts are configured', async () => {
  await open({ charts: [] })
  await expect.element(page.getByText('No preconfigured charts are available')).toBeVisible()
})

test('a chart without settings is a bar chart, both in the widget and on its settings page', async () => {
  const [{ layerDetails }] = charts as [ChartEntry]
  const { map } = await open({ charts: [{ layerDetails, chartConfig: { chartType: '' } }] })
  clickMap(map, locations.downtown)
  const findChart = () => document.querySelector('.corvaneCTChartContainer [aria-label="Districts"]')
  await expect.poll(findChart).toBeTruthy()

  const config = { charts: [{ layerDetails, chartConfig: {} }] }
  const setting = await openSetting<Setting>('RelatedTableCharts', { map, config })
  const [saved] = (setting.getConfig() as RelatedTableChartsConfig).charts!
  expect(saved!.chartConfig).toEqual(completeChart(layerDetails))
})
