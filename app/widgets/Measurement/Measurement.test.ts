import Point from 'corvane/geometry/Point'
import { plainMap } from 'corvane/layers/drawing/plainMap.fixture'
import type CorvaneMap from 'corvane/map'
import type { MapPointerEvent } from 'corvane/map'
import type { LiveAppConfig } from 'kesto/AppConfig'
import portalUtils from 'kesto/portalUtils'
import freshPage from 'kesto/testPage'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import settingNls from './setting/nls/strings.json'
import Setting from './setting/Setting'
import settingTemplate from './setting/Setting.html?raw'
import Widget from './Widget'
import templateString from './Widget.html?raw'

const appConfig = { portalUrl: 'https://portal' } as LiveAppConfig
const symbol = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [9, 8, 7, 255], width: 2 }

let map: CorvaneMap
let widget: Widget

beforeEach(async () => {
  const layout = freshPage()
  map = plainMap(400, 400)
  layout.append(map.container)
  await vi.waitUntil(() => map.loaded)
})
afterEach(() => {
  vi.restoreAllMocks()
  widget?.destroy()
  map.destroy()
})

async function open(measurement?: object) {
  const config = { measurement }
  widget = new Widget({ templateString, map, appConfig, config: structuredClone(config) })
  document.body.append(widget.domNode)
  widget.startup()
  widget.startup()
  await widget._pcDef
  // The widget must not add anything to the saved configuration.
  expect(widget.config).toEqual(config)
  return widget.measurement!
}

const click = (...points: number[][]) => {
  for (const [x, y] of points) map.onClick({ mapPoint: new Point(x!, y!, 102100) } as MapPointerEvent)
}

it.each([
  ['english', {}, ['corvaneMiles', 'corvaneSquareMiles']],
  ['metric', undefined, ['corvaneKilometers', 'corvaneSquareKilometers']],
  ['metric', { defaultLengthUnit: 'corvaneFeet' }, ['corvaneKilometers', 'corvaneSquareKilometers']],
  [null, {}, ['corvaneMiles', 'corvaneSquareMiles']],
  [
    null,
    { defaultLengthUnit: 'corvaneFeet', defaultAreaUnit: 'corvaneAcres' },
    ['corvaneFeet', 'corvaneAcres'],
  ],
])('with a portal in %s units and the options %o, it measures in %o', async (units, options, expected) => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const spy = vi.spyOn(portalUtils, 'getUnits')
  if (units) spy.mockResolvedValue(units)
  else spy.mockRejectedValue(new Error('No portal today'))
  const { defaultLengthUnit, defaultAreaUnit } = await open(options)
  expect([defaultLengthUnit, defaultAreaUnit]).toEqual(expected)
  const isSet = expected[0] === 'corvaneFeet'
  expect([spy.mock.calls, error.mock.calls.length]).toEqual([
    isSet ? [] : [['https://portal']],
    units || isSet ? 0 : 1,
  ])
})

it('takes the map’s clicks while a tool is active, and removes all drawings when it is closed', async () => {
  vi.spyOn(portalUtils, 'getUnits').mockResolvedValue('metric')
  const measurement = await open({ lineSymbol: symbol })
  expect(measurement.lineSymbol.toJson()).toMatchObject({ color: [9, 8, 7, 255] })
  const getState = () => [measurement.activeTool, map.showInfoWindowOnClick, map.graphics.graphics.length]
  for (const method of ['onClose', 'onDeActive'] as const) {
    measurement.setTool('distance', true)
    click([0, 0], [1000, 0])
    expect(getState()).toEqual(['distance', false, 3])
    widget[method]()
    expect(getState()).toEqual([null, true, 0])
    expect(measurement.resultValue.textContent).toBe('\u00a0')
  }
  measurement.setTool('location', true)
  click([0, 0])
  measurement.setTool('location', false)
  expect(getState()).toEqual([null, true, 1])
  widget.onClose()
  expect(getState()).toEqual([null, true, 0])

  // Another tool has turned the pop-ups off.
  map.setInfoWindowOnClick(false)
  measurement.setTool('area', true)
  widget.destroy()
  expect(map.showInfoWindowOnClick).toBe(false)
})

it('restores the pop-ups if it is destroyed while a tool is active, and creates nothing afterward', async () => {
  const spy = vi.spyOn(portalUtils, 'getUnits').mockResolvedValue('metric')
  ;(await open()).setTool('area', true)
  widget.destroy()
  expect([map.showInfoWindowOnClick, map.isDoubleClickZoom]).toEqual([true, true])

  let respond = (_units: string) => {}
  spy.mockReturnValue(new Promise((resolve) => (respond = resolve)))
  widget = new Widget({ templateString, map, appConfig })
  widget.startup()
  widget.destroy()
  respond('metric')
  await widget._pcDef
  expect(widget.measurement).toBeNull()
})

it('the settings page preserves unknown settings, and starts with the portal’s units', async () => {
  let respond = (_units: string) => {}
  vi.spyOn(portalUtils, 'getUnits').mockReturnValue(new Promise((resolve) => (respond = resolve)))
  const page = new Setting({
    templateString: settingTemplate,
    nls: settingNls,
    appConfig,
    config: { other: 1 },
  })
  page.startup()
  expect(page.getConfig()).toEqual({ other: 1, measurement: {} })
  respond('english')
  await expect.poll(() => page.selectAreaUnit.selectedOptions[0]?.text).toBe('Sq Miles')
  page.setConfig({
    measurement: { lineSymbol: symbol, defaultLengthUnit: 'corvaneFeet', defaultAreaUnit: 'corvaneAcres' },
  })
  page.selectLengthUnit.value = 'corvaneYards'
  expect(page.getConfig()).toEqual({
    measurement: { lineSymbol: symbol, defaultLengthUnit: 'corvaneYards', defaultAreaUnit: 'corvaneAcres' },
  })
  page.destroy()
})
