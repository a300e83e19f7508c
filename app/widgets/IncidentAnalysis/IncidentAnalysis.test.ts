import Popup from 'corvane/controls/Popup'
import type Geometry from 'corvane/geometry/Geometry'
import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import Graphic from 'corvane/graphic'
import IdentityManager from 'corvane/IdentityManager'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import catchDownloads from 'kesto/export/downloads.fixture'
import getWeatherIcon, { isNight } from 'kesto/incident/getWeatherIcon'
import type IncidentConfig from 'kesto/incident/IncidentConfig'
import type { Measure, TabConfig } from 'kesto/incident/IncidentConfig'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import measureMapCover from 'kesto/measureMapCover'
import openWebMap from 'kesto/openWebMap.fixture'
import holdRequests from 'toolkit/holdRequests.fixture'
import trackRequests from 'toolkit/trackRequests.fixture'
import { beforeEach, expect, inject, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import type Widget from './Widget'

const services = inject('services')
const cities = `${services}/server/rest/services/World/MapServer/0`
const degrees = { wkid: 4326 }
const oslo = new Point([10.75, 59.91], degrees)

const worldMap = (server = services) => ({
  baseMap: {},
  operationalLayers: [
    {
      id: 'world',
      title: 'World',
      layerType: 'OrluneMapServiceLayer',
      url: `${server}/server/rest/services/World/MapServer`,
    },
  ],
})
const populationField = (type: string) => ({ type, expression: 'POPULATION', label: 'People' }) as const
const tabs: TabConfig[] = [
  { type: 'weather', url: `${services}/server/rest/weather?f=json` },
  {
    type: 'summary',
    layers: 'Cities',
    label: 'Towns',
    advConfig: {
      fields: [
        { type: 'count', expression: 'OBJECTID' },
        populationField('sum'),
        populationField('min'),
        populationField('avg'),
      ] as never,
    },
  },
  { type: 'closest', layers: 'Cities' },
  { type: 'proximity', layers: 'Cities', label: 'Around' },
]

async function open(
  config: Partial<IncidentConfig> = {},
  webMap: object | string = worldMap(),
): Promise<Widget> {
  const map = await openWebMap(webMap)
  return openWidget<Widget>('IncidentAnalysis', {
    map,
    width: 1200,
    height: 140,
    config: { tabs, distanceUnits: 'kilometers', maxDistance: 100, ...config },
  })
}

const tab = (name: string) => page.getByRole('tab', { name, exact: true })
const panel = () => document.querySelector<HTMLElement>('.panels > :not([hidden])')!
const figures = () => [...panel().querySelectorAll('.colSummary')].map((node) => node.textContent)
const whenIdle = () => expect.poll(() => panel().querySelector('[aria-busy]') ?? panel().ariaBusy).toBeNull()

async function type(distance: string): Promise<void> {
  await userEvent.fill(page.getByRole('textbox'), distance)
  await userEvent.keyboard('{Enter}')
}

beforeEach(() => localStorage.clear())

const line = new Polyline(degrees).addPath([
  [10.5, 59.8],
  [10.8, 60],
  [11, 59.9],
])
const area = new Polygon(degrees).addRing([
  [10, 59.5],
  [10, 60],
  [11, 60],
  [11, 59.5],
  [10, 59.5],
])

test.each<[string, Geometry]>([
  ['a point', oslo],
  ['a line', line],
  ['an area', area],
])('finds the same features around %s as the service, even far from the equator', async (_, incident) => {
  const widget = await open()
  await widget.setIncident(incident)
  await type('30')
  const query = new Query({ geometry: incident, distance: 30_000, outFields: ['POPULATION', 'NAME'] })
  const { features } = await new QueryTask(cities).execute(query)
  const populations = features.map(({ attributes }) => attributes['POPULATION'] as number)
  const sum = populations.reduce((all, population) => all + population, 0)
  await userEvent.click(tab('Towns'))
  const expected = [populations.length, sum, Math.min(...populations), Math.round(sum / populations.length)]
  await expect.poll(figures).toEqual(expected.map((number) => number.toLocaleString('en')))
  expect(panel().textContent).toMatch(/SUM People.*MIN People.*AVG People/)

  const files = catchDownloads()
  await userEvent.click(tab('Around'))
  await userEvent.click(page.getByRole('button', { name: 'DOWNLOAD CSV' }))
  await expect.poll(() => files.length).toBe(1)
  const [, ...rows] = (await files[0]!.text).trim().split('\r\n')
  const distances = rows.map((row) => Number.parseFloat(row))
  expect(distances).toHaveLength(populations.length)
  expect(distances).toEqual(distances.toSorted((a, b) => a - b))
  expect(distances.at(-1)).toBeLessThan(30.01)

  await userEvent.click(tab('Cities'))
  await whenIdle()
  const nearest = Math.round(distances[0]! * 100) / 100
  expect(panel().textContent).toContain(`Kilometers: ${nearest}`)
})

test('a whole country can be an incident, and the page stays responsive', async () => {
  const widget = await open()
  const countries = new QueryTask(`${services}/server/rest/services/World/MapServer/2`)
  const where = "NAME = 'Norway'"
  const query = new Query({ where, returnGeometry: true, outSpatialReference: widget.map.spatialReference })
  const [norway] = (await countries.execute(query)).features
  await widget.setIncident(norway!.geometry!)
  expect(widget.buffer).toBeNull()
  await userEvent.click(tab('Around'))
  await expect.poll(() => widget.buffer, { timeout: 60_000 }).toBeTruthy()
  const { geometry } = widget.buffer!
  const count = await new QueryTask(cities).executeForCount(new Query({ geometry }))
  await expect.poll(() => panel().querySelector('[aria-setsize]')?.ariaSetSize).toBe(String(count + 1))
  expect(panel().textContent).toContain('Kilometers: 0')
})

test('on a map in another projection, a filtered layer is queried with the buffer that is drawn', async () => {
  const summary: TabConfig = {
    type: 'summary',
    layers: 'Cities',
    // The layer may have had polygons, not points, when the author selected the total area.
    advConfig: { fields: (['count', 'area'] as const).map((type) => ({ type, expression: 'OBJECTID' })) },
  }
  const nearby: TabConfig = { type: 'proximity', layers: 'Cities', label: 'Around' }
  const bufferRange = { minimum: 0, maximum: 500 }
  const widget = await open({ tabs: [summary, nearby], bufferRange }, 'united-states')
  await widget.setIncident(new Point([-96.8, 32.8], degrees))
  await type('300')
  const { geometry } = widget.buffer!
  expect(geometry!.spatialReference.wkid).toBe(102003)
  const where = "COUNTRY = 'US' AND POPULATION > 200000"
  const count = await new QueryTask(cities).executeForCount(new Query({ geometry, where }))
  expect(count).toBeGreaterThan(5)
  await userEvent.click(tab('Cities'))
  await expect.poll(figures).toEqual([String(count), '0'])
  await userEvent.click(tab('Around'))
  await expect.poll(() => panel().querySelector('[aria-setsize]')?.ariaSetSize).toBe(String(count + 1))
  expect(panel().textContent).toContain('Dallas')

  // Cities that are filtered out on the map are left out in each tab, too.
  const model = await LayerInfos.getInstance(widget.map, widget.map.itemInfo)
  const layer = (await model.find({ title: 'Cities' })!.getLayerObject()) as FeatureLayer
  layer.addFilter("NAME = 'Dallas'")
  await expect.poll(() => panel().querySelector('[aria-setsize]')?.ariaSetSize).toBe('2')
  await userEvent.click(tab('Cities'))
  await expect.poll(figures).toEqual(['1', '0'])
})

test('the average of small numbers has decimals', async () => {
  const fields = ['PRIORITY', 'OLDER'].map((expression) => ({ type: 'avg' as const, expression }))
  const requests: TabConfig = { type: 'summary', layers: 'Citizen Requests', advConfig: { fields } }
  const widget = await open({ tabs: [requests] }, 'demonstration')
  const layer = widget.map.getLayer('requests') as FeatureLayer
  // Other tests add requests at the same time.
  layer.setDefinitionExpression('OBJECTID <= 300')
  await widget.setIncident(widget.map.extent.getCenter())
  const { geometry } = widget.buffer!
  const { features } = await layer.queryFeatures({ geometry, outFields: ['PRIORITY'] })
  const sum = features.reduce((all, { attributes }) => all + (attributes['PRIORITY'] as number), 0)
  await userEvent.click(tab('Citizen Requests'))
  await expect.poll(() => Number(figures()[0])).toBeCloseTo(sum / features.length, 2)
  // A field that the layer no longer has shows a dash, not 0.
  expect(figures()[1]).toBe('–')
})

test('small values such as densities have enough decimals, but floating-point errors are dropped', async () => {
  const layerDefinition = {
    geometryType: 'corvaneGeometryPoint',
    fields: ['DENSITY', 'CHANGE'].map((name) => ({ name, type: 'corvaneFieldTypeDouble' })),
  }
  const records = [
    { DENSITY: 0.00004, CHANGE: 0.1 },
    { DENSITY: 0.0004, CHANGE: 0.2 },
    { DENSITY: null, CHANGE: -0.3 },
  ]
  const features = records.map((attributes) => ({ geometry: oslo.toJson(), attributes }))
  const layer = { layerDefinition, featureSet: { features } }
  const layers = { id: 'density', title: 'Density', featureCollection: { layers: [layer] } }
  const fields: { type: Measure; expression: string }[] = [
    ...(['sum', 'avg', 'min'] as const).map((type) => ({ type, expression: 'DENSITY' })),
    { type: 'sum', expression: 'CHANGE' },
  ]
  const tabs: TabConfig[] = [{ type: 'summary', layers: 'Density', advConfig: { fields } }]
  const widget = await open({ tabs }, { baseMap: {}, operationalLayers: [layers] })
  await widget.setIncident(oslo)
  await userEvent.click(tab('Density'))
  await expect.poll(figures).toEqual(['0.00044', '0.00022', '0.00004', '0'])
})

test('the map shows the whole buffer, without a small panel covering any of it', async () => {
  const widget = await open()
  const { map } = widget
  const isBufferVisible = () => map.showsAllOf(widget.buffer!.geometry!.getExtent()!)
  await widget.setIncident(oslo)
  await type('30')
  await expect.poll(() => map.getScale() < 1e7 && isBufferVisible()).toBe(true)
  const box = map.root.getBoundingClientRect()
  const [width, height] = [box.width / 2, box.height / 2]
  const panelBox = new DOMRect(box.left + width, box.top + height, width, height)
  map.measureCover = (target) => measureMapCover(box, [panelBox], target)
  expect(isBufferVisible()).toBe(false)
  await type('31')
  await expect.poll(isBufferVisible).toBe(true)
})

test('the weather is requested for the incident’s latitude and longitude, updated regularly, and requested again after an error', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  performance.clearResourceTimings()
  const widget = await open({
    tabs: [tabs[0]!, { type: 'weather', url: `${services}/switch/html/server/rest/weather?` }],
  })
  await widget.setIncident(oslo)
  await userEvent.click(tab('Weather').first())
  await expect.element(page.getByText('NOW')).toBeVisible()
  const urls = performance.getEntriesByType('resource').map(({ name }) => new URL(name))
  const position = urls.find(({ pathname }) => pathname.endsWith('/rest/weather'))!.searchParams.get('q')!
  expect(position.split(',').map(Number)).toEqual([expect.closeTo(59.91, 6), expect.closeTo(10.75, 6)])
  const count = () =>
    performance.getEntriesByType('resource').filter(({ name }) => /rest\/weather\?f=json/.test(name)).length
  expect(count()).toBe(1)
  vi.advanceTimersByTime(15 * 60_000)
  await expect.poll(count).toBe(2)
  await userEvent.click(tab('Weather').last())
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
})

test.each([
  ['03:00 PM', false],
  ['06:59 PM', false],
  ['07:00 PM', true],
  ['12:30 AM', true],
  ['05:59 AM', true],
  ['06:00 AM', false],
  ['12:15 PM', false],
])('at %s it is night: %s', (time, expected) => {
  expect(isNight(`2026-12-24 ${time}`)).toBe(expected)
  expect(getWeatherIcon('113', expected).file).toBe(expected ? 'sunny_night.png' : 'sunny.png')
})

test('late responses for a previous or cleared incident are ignored', async () => {
  const lateMap = worldMap(`${services}/switch/late:0,900`)
  const widget = await open({}, lateMap)
  const waitForResponses = trackRequests()
  await widget.setIncident(oslo)
  await userEvent.click(tab('Towns'))
  await widget.setIncident(new Point([-30, 30], degrees))
  await expect.poll(figures).toEqual(['0', '0', '0', '0'])
  await waitForResponses()
  expect(figures()).toEqual(['0', '0', '0', '0'])
  await widget.setIncident(oslo)
  widget._clear()
  await waitForResponses()
  expect(panel().textContent).toBe('No incidents identified.')
})

test('if part of the data fails to load, no sum is shown', async () => {
  const widget = await open()
  await widget.setIncident(oslo)
  const errorResponse = () => new Response('{"error":{"code":500,"message":"Out of order"}}')
  const { fetch } = window
  const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation(async (request, options) => {
    const isQuery = String(request).includes('/query')
    return isQuery ? errorResponse() : fetch(request, options)
  })
  await userEvent.click(tab('Towns'))
  await expect.element(page.getByText('Out of order')).toBeVisible()
  expect(figures()).toEqual([])
  fetchSpy.mockRestore()
  await userEvent.click(page.getByRole('button', { name: 'Try again' }))
  await expect.poll(figures).toHaveLength(4)
})

test('a tab covers all of its layers, and names the missing ones', async () => {
  const both = 'Cities, Countries'
  const count = [{ type: 'count', expression: 'OBJECTID' }] as never
  const tabs: TabConfig[] = [
    { type: 'closest', layers: both, label: 'Nearest' },
    { type: 'summary', layers: `${both}, Picture`, label: 'Count', advConfig: { fields: count } },
    { type: 'closest', layers: 'Cities,Lakes', label: 'Gone' },
    { type: 'summary', layers: 'Cities,Lakes', label: 'No sum' },
    { type: 'closest', layers: 'Picture', label: 'Unasked' },
  ]
  const url = `${services}/server/rest/services/Population/ImageServer`
  const imageLayer = { id: 'picture', title: 'Picture', layerType: 'OrluneImageServiceLayer', url }
  const { operationalLayers } = worldMap()
  const widget = await open({ tabs }, { baseMap: {}, operationalLayers: [...operationalLayers, imageLayer] })
  await widget.setIncident(oslo)
  await userEvent.click(tab('Nearest'))
  await expect.poll(() => panel().querySelectorAll('.IMTcolRec')).toHaveLength(2)
  await userEvent.click(tab('Count'))
  const { geometry } = widget.buffer!
  const counts = [cities, `${services}/server/rest/services/World/MapServer/2`].map((url) =>
    new QueryTask(url).executeForCount(new Query({ geometry })),
  )
  const [inCities, inCountries] = await Promise.all(counts)
  expect(inCountries).toBeGreaterThan(0)
  await expect.poll(figures).toEqual([String(inCities! + inCountries!)])
  const text = () => panel().textContent
  // Layers that can't be part of the sum are named next to it.
  expect(text()).toContain('The layer “Picture” can’t be reached.')
  await userEvent.click(tab('Gone'))
  const failure = 'The layer “Lakes” can’t be reached.'
  await expect.poll(text).toContain(failure)
  expect(panel().querySelectorAll('.IMTcolRec')).toHaveLength(1)
  // A partial sum would look like the total.
  await userEvent.click(tab('No sum'))
  await expect.poll(text).toContain(failure)
  expect(figures()).toEqual([])
  await userEvent.click(tab('Unasked'))
  await expect.poll(text).toContain('The layer “Picture” can’t be reached.')
})

test('if several layers have the same title, a tab uses the one that it was set up for, and counts it once', async () => {
  const countries = `${services}/server/rest/services/World/MapServer/2`
  const layerAt = (number: number, id: string) => ({
    id,
    title: 'Places',
    layerType: 'OrluneFeatureLayer',
    url: `${services}/server/rest/services/World/MapServer/${number}`,
  })
  const silentUrl = countries.replace('/server/', '/switch/status:503/server/')
  const operationalLayers = [
    ...[layerAt(0, 'cities'), layerAt(2, 'countries'), layerAt(0, 'cities again')],
    ...[layerAt(0, 'towns'), { ...layerAt(2, 'silent'), url: silentUrl }].map((layer) => {
      return { ...layer, title: 'Sights' }
    }),
    { ...layerAt(0, 'ports'), title: 'Ports' },
  ]
  const fields = [{ type: 'count' as const, expression: 'OBJECTID' }]
  const createTab = (label: string, url: string): TabConfig => {
    return { type: 'summary', layers: 'Places', label, advConfig: { url, fields } }
  }
  const tabs = [createTab('Towns', cities), createTab('Lands', countries), createTab('Gone', `${cities}4`)]
  tabs.push({ ...createTab('Silent', silentUrl), layers: 'Sights' })
  tabs.push({ ...createTab('Replaced', `${cities}4`), layers: 'Ports' })
  tabs.push({ ...tabs.at(-1)!, label: 'Next', type: 'closest' })
  const widget = await open({ tabs }, { baseMap: {}, operationalLayers })
  await widget.setIncident(oslo)
  const { geometry } = widget.buffer!
  for (const [name, url] of [['Towns', cities] as const, ['Lands', countries] as const]) {
    await userEvent.click(tab(name))
    const count = await new QueryTask(url).executeForCount(new Query({ geometry }))
    await expect.poll(figures).toEqual([String(count)])
    expect(panel().textContent).not.toContain('another layer')
  }
  await userEvent.click(tab('Gone'))
  await expect.element(page.getByText('The layer “Places” can’t be reached.')).toBeVisible()
  await userEvent.click(tab('Silent'))
  await expect.element(page.getByText('The layer “Sights” can’t be reached.')).toBeVisible()
  // The only remaining layer with that title has another URL.
  for (const name of ['Replaced', 'Next']) {
    await userEvent.click(tab(name))
    await expect.poll(() => panel().textContent).toContain('another layer with the same name: Ports')
    expect(panel().querySelector('.colSummary, .IMTcolRec')).not.toBeNull()
  }
})

test('if one layer fails, the features of the others still appear, and the user can try again', async () => {
  const both = 'Cities, Countries'
  const widget = await open({
    tabs: [
      { type: 'closest', layers: both, label: 'Nearest' },
      { type: 'proximity', layers: both, label: 'Around' },
    ],
  })
  const { fetch } = window
  const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation(async (request, options) => {
    const isCityQuery = String(request).includes('/MapServer/0/query')
    return isCityQuery ? new Response('{"error":{"code":500}}') : fetch(request, options)
  })
  await widget.setIncident(oslo)
  const countResults = () => panel().querySelectorAll('.IMTcolRec').length
  for (const name of ['Nearest', 'Around']) {
    await userEvent.click(tab(name))
    await expect.poll(() => panel().textContent).toContain('The layer “Cities” can’t be reached.')
    expect(countResults()).toBeGreaterThan(0)
  }
  const before = countResults()
  fetchSpy.mockRestore()
  await userEvent.click(page.getByRole('button', { name: 'Try again' }).last())
  await expect.poll(countResults).toBeGreaterThan(before)
  expect(panel().textContent).not.toContain('can’t be reached')
})

test('a layer that is still loading doesn’t look empty, and is searched once it has loaded', async () => {
  const releaseRequests = holdRequests(/\/switch\//)
  const widget = await open({}, worldMap(`${services}/switch/late:0`))
  await widget.setIncident(oslo)
  await userEvent.click(tab('Towns'))
  await expect.element(page.getByText('The layer “Cities” can’t be reached.')).toBeVisible()
  releaseRequests()
  await expect.poll(figures).toHaveLength(4)
})

test('slow sums appear after the user tries again', async () => {
  const widget = await open()
  const releaseRequests = holdRequests(/\/query/)
  await widget.setIncident(oslo)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  await userEvent.click(tab('Towns'))
  await expect.poll(figures).toHaveLength(4)
  vi.advanceTimersByTime(13_000)
  await userEvent.click(page.getByRole('button', { name: 'Try again' }))
  releaseRequests()
  await expect.element(page.getByRole('button', { name: 'Download' })).toBeVisible()
  expect(figures()).toHaveLength(4)
})

test('tabs show a message if there is no buffer, even if there was one before', async () => {
  const widget = await open()
  await widget.setIncident(oslo)
  await userEvent.click(tab('Towns'))
  await expect.poll(figures).toHaveLength(4)
  await userEvent.click(tab('Incident'))
  await type('0')
  for (const name of ['Towns', 'Around']) {
    await userEvent.click(tab(name))
    expect(panel().textContent).toContain('Set a buffer distance greater than 0.')
  }
})

test('the distance can be typed with a decimal comma, and is limited to the configured range', async () => {
  const widget = await open({ bufferRange: { minimum: 5, maximum: 20 } })
  const box = page.getByRole('textbox')
  await userEvent.fill(box, '')
  await userEvent.type(box, '1')
  await expect.element(box).toHaveValue('1')
  await userEvent.type(box, '2,5')
  expect(widget.distanceBox.value).toBe(15)
  await userEvent.keyboard('{Enter}')
  expect(widget.distanceBox.value).toBe(12.5)
  await userEvent.type(box, 'x')
  await expect.element(box).toHaveValue('12.5')
  await userEvent.fill(box, '300')
  await expect.element(box).toHaveValue('20')
  await userEvent.fill(box, '3')
  await userEvent.tab()
  expect(widget.distanceBox.value).toBe(5)
})

test('a stored incident is restored once, in the current unit and coordinate system', async () => {
  const first = await open({ distanceUnits: 'miles' })
  await first.setIncident(oslo)
  await type('10')
  first.destroy()
  const second = await open()
  await expect.poll(() => second.incident).toBeTruthy()
  expect(second.distanceBox.value).toBeCloseTo(16.09)
  expect(second.incident!.geometry).toMatchObject({ x: expect.closeTo(1196684.53) })
  second._clear()
  second.destroy()
  const third = await open()
  expect(third.incident).toBeNull()

  await third.setIncident(oslo)
  const leavePage = () => dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }))
  leavePage()
  // The browser's Back button restores the same page.
  third._clear()
  leavePage()
  expect((await open()).incident).toBeNull()
})

test('an incident drawn before the user signs in is restored only for that user', async () => {
  onTestFinished(() => IdentityManager.destroyCredentials())
  const ann = { server: 'https://gis.example/portal/sharing', token: 'ann', userId: 'ann' }
  const leavePage = () => dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }))
  const first = await open()
  await first.setIncident(oslo)
  leavePage()
  IdentityManager.registerToken(ann)
  first.onSignIn()
  leavePage()
  first.destroy()
  IdentityManager.destroyCredentials()
  const second = await open()
  expect(second.incident).toBeNull()
  IdentityManager.registerToken(ann)
  second.onSignIn()
  await expect.poll(() => second.incident).toBeTruthy()
})

test('the browser asks before leaving the page if it can’t store the incident', async () => {
  const asksBeforeUnload = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const widget = await open()
  await widget.setIncident(oslo)
  const before = Object.keys(localStorage)
  expect([asksBeforeUnload(), Object.keys(localStorage)]).toEqual([false, before])
  const setItemSpy = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  expect(asksBeforeUnload()).toBe(true)
  widget._clear()
  expect(asksBeforeUnload()).toBe(false)
  setItemSpy.mockRestore()
})

test('a hidden layer is visible while its tab is, even after the widget is reopened', async () => {
  const widget = await open()
  const { map } = widget
  const model = await LayerInfos.getInstance(map, map.itemInfo)
  const layer = model._layerInfos[0]!.subtree.find(({ title }) => title === 'Cities')!
  layer.setTopLayerVisible(false)
  await userEvent.click(tab('Towns'))
  await expect.poll(() => layer.isVisible()).toBe(true)
  widget.setState('closed')
  widget.onClose()
  expect(layer.isVisible()).toBe(false)
  widget.setState('opened')
  widget.onOpen()
  await expect.poll(() => layer.isVisible()).toBe(true)
})

test('destroying the widget leaves the configuration and the map as they were before', async () => {
  const config = { tabs: structuredClone(tabs), enableRouting: true }
  const widget = await open(config)
  const { map } = widget
  await widget.setIncident(oslo)
  await userEvent.click(tab('Around'))
  await whenIdle()
  widget.destroy()
  expect(config).toEqual({ tabs, enableRouting: true })
  expect([map.graphicsLayerIds, map.graphics.graphics, map.showInfoWindowOnClick]).toEqual([[], [], true])
})

test.each([
  ['offers', {}, true],
  ['doesn’t offer', { visible: false }, false],
])('%s routing if the application’s directions widget has %o', async (_, properties, isOffered) => {
  const directions = { id: 'way', name: 'Directions', uri: 'widgets/Directions/Widget', ...properties }
  const widget = await openWidget<Widget>('IncidentAnalysis', {
    map: await openWebMap(worldMap()),
    appConfig: { widgetPool: { widgets: [directions] } } as never,
    config: { tabs, enableRouting: true },
  })
  expect(widget.config.enableRouting).toBe(isOffered)
})

test('a pop-up offers to use its feature as the incident, if it has one', async () => {
  const widget = await open()
  const popup = widget.map.infoWindow as Popup
  const link = document.querySelector<HTMLElement>('.set-as-incident')!
  const isLinkVisible = () => link.style.display !== 'none'
  expect(isLinkVisible()).toBe(false)
  popup.setFeatures([new Graphic(oslo)])
  popup.show(oslo)
  expect(isLinkVisible()).toBe(true)
  popup.clearFeatures()
  popup.setContent('An address')
  popup.show(oslo)
  expect(isLinkVisible()).toBe(false)
  popup.setFeatures([new Graphic(oslo)])
  link.click()
  await expect.poll(() => widget.incident?.geometry?.type).toBe('point')

  // Other tools can replace the pop-up.
  const otherPopup = new Popup()
  widget.map.setInfoWindow(otherPopup)
  expect(otherPopup.domNode.querySelector('.set-as-incident')).not.toBeNull()
})
