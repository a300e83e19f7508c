import type Layer from 'corvane/layers/layer'
import TimeInfo from 'corvane/layers/TimeInfo'
import type CorvaneMap from 'corvane/map'
import openWebMap from 'kesto/openWebMap.fixture'
import freshPage from 'kesto/testPage'
import LayerVisibilityOverrides from 'kesto/utils/LayerVisibilityOverrides'
import { afterEach, expect, inject, it, vi } from 'vitest'
import openWidget from '../openWidget.fixture'
import describeTime from './describeTime'
import { loadSliderProperties, type TimeSliderProperties } from './loadSliderProperties'
import nls from './nls/strings.json'
import Setting from './setting/Setting'
import settingTemplate from './setting/Setting.html?raw'
import type Widget from './Widget'

const server = `${inject('services')}/server/rest/services`
const year: TimeSliderProperties = {
  startTime: Date.UTC(2025, 0, 1, 12),
  endTime: Date.UTC(2026, 0, 1, 12),
  thumbCount: 2,
  timeStopInterval: { interval: 1, units: 'corvaneTimeUnitsMonths' },
}

let widget: Widget
afterEach(() => {
  vi.restoreAllMocks()
})

async function open(properties?: TimeSliderProperties, timeAnimation?: boolean) {
  const url = `${server}/Transportation/Traffic/MapServer`
  const layer = { id: 'traffic', title: 'Traffic', url, layerType: 'OrluneMapServiceLayer', timeAnimation }
  const webMap = {
    baseMap: { baseMapLayers: [{ id: 'ground', url: `${server}/Light/MapServer` }] },
    operationalLayers: [layer],
    widgets: { timeSlider: { properties } },
  }
  const map = await openWebMap(webMap)
  widget = await openWidget<Widget>('TimeSlider', { map, config: { showLabels: true } })
  await widget._initLayerInfosObj()
  return { widget, map, button: widget.domNode.querySelector<HTMLElement>('.time-button')! }
}

const textOf = (selector: string) => widget.domNode.querySelector(selector)!.textContent

it('plays the map over the web map’s time range, while a layer with time data is visible', async () => {
  const { widget, map, button } = await open(year)
  expect(button.title).toBe(nls.enableTips)
  button.click()
  await expect.poll(() => widget.timeSlider?.timeStops.length).toBe(13)
  expect(textOf('.time-extent')).toBe('January 1, 2025 to February 1, 2025')
  expect(textOf('.layer-labels')).toBe('Layers: Traffic')
  widget.timeSlider!.nextBtn.click()
  expect(textOf('.time-extent')).toBe('February 1, 2025 to March 1, 2025')
  expect(map.timeExtent!.toJson()).toEqual([Date.UTC(2025, 1, 1, 12), Date.UTC(2025, 2, 1, 12)])
  const slider = widget.timeSlider
  await widget.showTimeSlider()
  expect(widget.timeSlider).toBe(slider)

  // Another tool shows clusters instead of the layer.
  const overrides = new LayerVisibilityOverrides()
  overrides.set(widget.layerInfosObj!.getLayerInfoById('traffic')!, false)
  expect([map.getLayer('traffic')!.visible, widget.timeSlider]).toEqual([false, slider])
  overrides.restore()

  map.getLayer('traffic')!.hide()
  await expect.poll(() => button.title).toBe(nls.disableTips)
  expect([widget.timeSlider, map.timeExtent, button.checkVisibility()]).toEqual([null, null, true])
  button.click()
  expect(widget.domNode.className).not.toContain('show-time-slider')
})

it('leaves the map alone if it was closed before the slider was ready', async () => {
  const { widget, map } = await open(year)
  const pending = widget.showTimeSlider()
  widget.onClose()
  await pending
  expect([widget.timeSlider, map.timeSlider]).toEqual([null, null])
  const later = widget.showTimeSlider()
  widget.destroy()
  await later
  expect(map.timeSlider).toBeNull()
})

it('has as many steps as the web map specifies, without tick marks if there would be too many', async () => {
  const { widget } = await open({ ...year, numberOfStops: 25, thumbCount: 1 })
  await widget.showTimeSlider()
  expect(widget.timeSlider!.timeStops).toHaveLength(26)
  expect(widget.domNode.querySelectorAll('.tsTicks > *')).toHaveLength(0)
  expect(textOf('.time-extent')).toBe('January 1, 2025')
})

it('shows a message if there is nothing to play', async () => {
  const { widget } = await open()
  await widget.showTimeSlider()
  expect([widget.timeSlider, textOf('.time-extent')]).toEqual([null, nls.noProperties])
  widget.destroy()
  widget.map.destroy()
  const { button } = await open(year, false)
  expect(button.ariaDisabled).toBe('true')
})

it('plays only the time for which live layers have data now', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const url = `${server}/Transportation/Traffic/FeatureServer/0`
  const { timeExtent: currentExtent } = await (await fetch(`${url}?f=json&returnUpdates=true`)).json()
  const liveLayer = (url: string, timeExtent: [number, number]) =>
    ({ url, timeInfo: new TimeInfo({ timeExtent, hasLiveData: true }) }) as Layer
  const getRange = async (startTime: number, endTime: number, ...layers: Layer[]) => {
    const itemData = { widgets: { timeSlider: { properties: { startTime, endTime } } } }
    const range = await loadSliderProperties({ itemInfo: { itemData }, layers } as never as CorvaneMap)
    expect(itemData.widgets.timeSlider.properties).toEqual({ startTime, endTime })
    return [range!.startTime, range!.endTime]
  }
  const outdatedLayer = liveLayer(url, [0, 1])
  expect(await getRange(5, currentExtent[0] + 5, outdatedLayer)).toEqual([
    currentExtent[0],
    currentExtent[0] + 5,
  ])
  expect(await getRange(5, 6, outdatedLayer)).toEqual(currentExtent)
  expect(await getRange(currentExtent[1] + 1, currentExtent[1] + 2, outdatedLayer)).toEqual(currentExtent)
  expect(await getRange(0, 90, liveLayer(`${server}/Nowhere/FeatureServer/0`, [20, 30]))).toEqual([20, 30])
  expect(await getRange(0, 90, { url, timeInfo: new TimeInfo({ timeExtent: [20, 30] }) } as Layer)).toEqual([
    0, 90,
  ])
})

it.each([
  ['2025-01-31T23:00', null, 'January 31, 2025', undefined],
  ['2025-01-05T10:15', '2025-01-05T10:45', 'January 5, 2025 at 10:15 AM', '10:45 AM'],
  ['2025-01-05T10:15:10', '2025-01-05T10:15:20', 'January 5, 2025 at 10:15:10 AM', '10:15:20 AM'],
  ['2025-01-05T10:15:10.1', '2025-01-05T10:15:10.2', 'January 5, 2025 at 10:15:10.100 AM', '10:15:10.200 AM'],
  ['2025-01-05T23:00', '2025-01-06T01:00', 'January 5, 2025 at 11:00 PM', 'January 6, 2025 at 1:00 AM'],
  ['2025-01-05T23:00', '2025-01-07T01:00', 'January 5, 2025', 'January 7, 2025'],
  ['2025-01-31T23:00', '2025-02-01T01:00', 'January 31, 2025', 'February 1, 2025'],
  ['2015-01-05T10:00', '2025-01-05T10:00', 'January 5, 2015', 'January 5, 2025'],
  ['2014-01-05T10:00', '2025-01-05T10:00', '2014', '2025'],
])('describes the time from %s to %s', (start, end, from, to) => {
  // Newer browsers put a narrow space before AM and PM.
  const normalizeSpaces = (text?: string) => text?.replace(/\u202f/g, ' ')
  const described = describeTime(new Date(start), end ? new Date(end) : null)
  expect([normalizeSpaces(described.from), normalizeSpaces(described.to)]).toEqual([from, to])
})

it('lets the author choose whether to show layer names', () => {
  const config = { theirs: 1 }
  const page = new Setting({ config, nls: {}, templateString: settingTemplate })
  page.placeAt(freshPage()).startup()
  expect(page.getConfig()).toEqual({ theirs: 1, showLabels: false })
  page.domNode.querySelector<HTMLElement>('.checkbox')!.click()
  expect(page.getConfig()).toBe(config)
  expect(config).toEqual({ theirs: 1, showLabels: true })
  page.destroy()
})
