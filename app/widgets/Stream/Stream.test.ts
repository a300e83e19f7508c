import Extent from 'corvane/geometry/Extent'
import Polygon from 'corvane/geometry/Polygon'
import Graphic from 'corvane/graphic'
import type StreamLayer from 'corvane/layers/StreamLayer'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import nls from './nls/strings.json'
import type { FilterEntry, StreamLayerEntry } from './StreamConfig'
import type StreamControl from './StreamControl'
import type Widget from './Widget'

const server = `${inject('services')}/server/rest/services`
const baseMap = {
  baseMapLayers: [
    { id: 'base', title: 'base', url: `${server}/Light/MapServer`, layerType: 'OrluneMapServiceLayer' },
  ],
}
const stream = (id: string, service: string, options: object = {}) => ({
  id,
  title: id,
  url: `${server}/${service}/StreamServer`,
  layerType: 'OrluneStreamLayer',
  ...options,
})

const filter = (name: string, field: string, value: string, options: object = {}): FilterEntry => ({
  inherited: false,
  definitionExpression: '',
  name,
  filterInfo: {
    logicalOperator: 'AND',
    parts: [
      {
        fieldObj: { name: field, label: field, shortType: 'string', type: 'corvaneFieldTypeString' },
        operator: 'stringOperatorIs',
        valueObj: { isValid: true, type: 'value', value },
        caseSensitive: true,
        ...options,
      },
    ],
    expr: `${field} = '${value}'`,
  },
})
const redFilter = filter('Red <i>line</i><script>alert(1)</script>', 'COLOR', 'red')
const promptFilter = filter('One', 'BUS', '101', { interactiveObj: { prompt: 'Which bus', hint: '' } })
const unfinished: FilterEntry = { ...redFilter, name: 'Unfinished', filterInfo: null }

const fullEntry = (layerId: string, changes: Partial<StreamLayerEntry> = {}): StreamLayerEntry => ({
  layerId,
  layerName: layerId,
  startStop: true,
  clear: true,
  drawPrevious: true,
  spatialFilter: true,
  mapExtentFilter: true,
  drawExtentFilter: true,
  attrFilter: true,
  filterList: [redFilter, promptFilter],
  ...changes,
})

async function open(streamLayers: StreamLayerEntry[], layerOptions: object = {}) {
  const map = await openWebMap({
    baseMap,
    operationalLayers: [stream('buses', 'Buses', layerOptions), stream('ploughs', 'SnowPloughs')],
  })
  const widget = await openWidget<Widget>('Stream', { map, config: { streamLayers }, height: 700 })
  const buses = map.getLayer('buses') as StreamLayer
  return { map, widget, buses, control: widget.viewStack.currentView as StreamControl }
}

const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))
const clickText = (text: string) => userEvent.click(page.getByText(text, { exact: true }))

test('a stream can be stopped and started, and shows as many previous positions as the user wants', async () => {
  const { buses, control } = await open([fullEntry('gone'), fullEntry('buses'), fullEntry('ploughs')])
  expect([...document.querySelectorAll('option')].map(({ text }) => text)).toEqual(['buses', 'ploughs'])
  expect(document.body.textContent).not.toContain('gone')
  await expect.poll(() => buses.graphics.length).toBe(24)
  const spinner = page.getByRole('textbox', { name: nls.previousObservations })
  await expect.element(spinner).toHaveValue('0')
  await userEvent.fill(spinner, '1000')
  await userEvent.tab()
  await expect.element(spinner).toHaveValue('100')
  await userEvent.fill(spinner, '2')
  expect(buses.maximumTrackPoints).toBe(3)
  await expect.poll(() => buses.graphics.length).toBe(72)

  await press(nls.stopStreaming)
  expect([buses.connected, buses.graphics.length]).toEqual([false, 0])
  await press(nls.startStreaming)
  await expect.poll(() => buses.graphics.length).toBeGreaterThan(23)
  control.destroy()
  expect(buses.connected).toBe(true)
})

test('a layer that was added again with another ID keeps its controls', async () => {
  const { url, title } = stream('ploughs', 'SnowPloughs')
  const { control } = await open([{ ...fullEntry('before'), title, url }])
  expect(control.streamLayer.id).toBe('ploughs')
})

test('a layer keeps the user’s settings when another one is added', async () => {
  const { map, buses } = await open([fullEntry('ploughs'), fullEntry('buses')])
  const ploughs = map.getLayer('ploughs')!
  await userEvent.selectOptions(page.getByRole('combobox'), 'buses')
  await press(nls.stopStreaming)
  map.removeLayer(ploughs)
  map.addLayer(ploughs)
  expect([...document.querySelectorAll('option')].map(({ text }) => text)).toEqual(['ploughs', 'buses'])
  await expect.element(page.getByRole('combobox')).toHaveDisplayValue('buses')
  await expect.element(page.getByRole('button', { name: nls.startStreaming })).toBeVisible()
  expect(buses.connected).toBe(false)
})

test("a stream is limited to the map's extent or a drawn area only while that option is selected", async () => {
  const { map, buses, control } = await open([fullEntry('buses')])
  await clickText(nls.useSpatialFilter)
  expect(buses.getGeometryDefinition()).toBeNull()
  await clickText(nls.showMapAreaObservations)
  expect(buses.getGeometryDefinition()).toEqual(map.extent)
  const town = new Extent(-96.75, 40.8, -96.65, 40.83, 4326)
  await map.setExtent(town)
  expect(buses.getGeometryDefinition()).toEqual(map.extent)

  await clickText(nls.showObservationsByDrawing)
  expect(buses.getGeometryDefinition()).toBeNull()
  const clear = vi.spyOn(buses, 'clear')
  const west = new Extent(-96.75, 40.7, -96.7026, 40.9, 4326)
  const { drawTool } = control
  drawTool!.onDrawEnd(new Graphic(Polygon.fromExtent(west), drawTool!.polygonSymbol), 'EXTENT', 'polygon')
  expect(drawTool!.drawLayer.graphics).toMatchObject([{ symbol: { style: 'none' } }])
  await vi.waitUntil(() => clear.mock.calls.length)
  await expect.poll(() => buses.graphics.length).toBeGreaterThan(5)
  expect(buses.graphics.every(({ geometry }) => west.intersects(geometry!.getExtent()!))).toBe(true)

  await press('Clear')
  expect(buses.getGeometryDefinition()).toEqual(map.extent)
  await clickText(nls.useSpatialFilter)
  expect([buses.getGeometryDefinition(), drawTool!.domNode.hidden]).toEqual([null, true])
  await expect.poll(() => buses.graphics.length).toBe(24)
})

test('filters apply at once, or after the user has entered the values that they ask for', async () => {
  const { buses } = await open([fullEntry('buses', { filterList: [redFilter, unfinished, promptFilter] })])
  await clickText(nls.useAttributeFilter)
  expect(document.querySelector('.filterOption script')).toBeNull()
  expect(document.querySelectorAll('.kesto-widget-stream-filterItem')).toHaveLength(2)
  await userEvent.click(page.getByRole('radio', { name: /Red/ }))
  await expect.poll(() => buses.graphics.length).toBe(6)

  await userEvent.click(page.getByRole('radio', { name: 'One' }))
  expect(buses.getDefinitionExpression()).toBe("COLOR = 'red'")
  await userEvent.fill(page.getByRole('textbox').last(), "20'3")
  await press(nls.applyAttrFilter)
  expect(buses.getDefinitionExpression()).toBe("BUS = '20''3'")
  await clickText(nls.useAttributeFilter)
  expect(buses.getDefinitionExpression()).toBeNull()
  await expect.poll(() => buses.graphics.length).toBe(24)
})

test('the web map’s filter is selected at first, and a message appears if the service rejects a filter', async () => {
  const definitionExpression = "COLOR = 'red'"
  const inherited = { ...redFilter, inherited: true, definitionExpression }
  const { buses, control } = await open([fullEntry('buses', { filterList: [inherited] })], {
    layerDefinition: { definitionExpression },
  })
  expect([control.attrFilterToggle.checked, control.filterItems[0]!.option.checked]).toEqual([true, true])
  await expect.poll(() => buses.graphics.length).toBe(6)
  buses.setDefinitionExpression('NOWHERE = 1')
  await expect.element(page.getByRole('status')).toHaveTextContent(nls.filterRefused)
  await clickText(nls.useAttributeFilter)
  await expect.poll(() => buses.graphics.length).toBe(24)
  await expect.element(page.getByText(nls.filterRefused)).not.toBeInTheDocument()
  control.destroy()
  expect(buses.getDefinitionExpression()).toBe(definitionExpression)
})

test('says why nothing is shown if the service can’t use the web map’s filter', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { buses } = await open([fullEntry('buses')], {
    layerDefinition: { definitionExpression: 'NOWHERE = 1' },
  })
  await expect.element(page.getByRole('status')).toHaveTextContent(nls.filterUnusable)
  expect(buses.graphics).toEqual([])
})

test('a message appears while the map has none of the configured streams', async () => {
  const { map, buses } = await open([fullEntry('buses')])
  map.removeLayer(buses)
  await expect.element(page.getByText(nls.noStreamLayer)).toBeVisible()
  await expect.element(page.getByText(nls.selectStreamLayer)).not.toBeVisible()
  map.addLayer(buses)
  await expect.element(page.getByText(nls.selectStreamLayer)).toBeVisible()
})
