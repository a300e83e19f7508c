import config from 'corvane/config'
import type Geometry from 'corvane/geometry/Geometry'
import type { Position } from 'corvane/geometry/Geometry'
import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import { project } from 'corvane/geometry/projection'
import { plainMap } from 'corvane/layers/drawing/plainMap.fixture'
import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type TextSymbol from 'corvane/symbols/TextSymbol'
import GeometryService from 'corvane/tasks/GeometryService'
import { mouseOn } from 'corvane/toolbars/draw/pointers.fixture'
import type { GeoType } from 'kesto/controls/DrawBox'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import freshPage from 'kesto/testPage'
import topic from 'toolkit/topic'
import { afterEach, expect, inject, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import VersionManager from './VersionManager'
import type Widget from './Widget'

afterEach(() => {
  vi.restoreAllMocks()
  config.defaults.geometryService = undefined
  globalThis.isRTL = false
  document.documentElement.dir = ''
})

async function open(options: Record<string, unknown> = {}, wkid = 102100): Promise<Widget> {
  const layout = freshPage()
  const map = plainMap(500, 300, {}, wkid)
  layout.append(map.container)
  await vi.waitUntil(() => map.loaded)
  return openWidget<Widget>('Draw', { map, config: options })
}

/** The user draws a shape with a tool. */
function draw({ drawBox }: Widget, tool: GeoType, geometry: Geometry): void {
  drawBox.activate(tool)
  drawBox.drawToolBar!.onDrawEnd(geometry)
}

/** The text or geometry type of each drawing that the map shows, by layer, from bottom to top. */
function shownTypes({ map, drawBox }: Widget): string[][] {
  const layers = map.graphicsLayerIds.map((id) => map.getLayer(id) as GraphicsLayer)
  return layers
    .filter((layer) => layer !== drawBox.drawLayer)
    .map(({ graphics }) =>
      graphics.map(({ geometry, symbol }) => (symbol as TextSymbol).text ?? geometry!.type),
    )
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const press = (name: string) => userEvent.click(button(name))
const enabledButtons = () =>
  ['Undo', 'Redo', 'Clear'].filter((name) => button(name).element().ariaDisabled === 'false')

/** Returns whether the user can leave the page without a warning. */
const canLeavePage = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))

const projectLine = (positions: Position[], wkid = 102100) =>
  project(new Polyline({ paths: [positions], spatialReference: { wkid: 4326 } }), { wkid })
const projectArea = (positions: Position[], wkid = 102100) =>
  project(new Polygon({ rings: [positions], spatialReference: { wkid: 4326 } }), { wkid })
const point = new Point(0, 0, 102100)
const line = projectLine([
  [10, 60],
  [11, 60],
])
const area = projectArea([
  [10, 60],
  [10, 60.5],
  [11, 60.5],
  [11, 60],
  [10, 60],
])

it('shows each geometry type in its own layer, and undoes and redoes every step, including Clear', async () => {
  const widget = await open()
  expect([shownTypes(widget), enabledButtons(), canLeavePage()]).toEqual([[[], [], [], []], [], true])
  draw(widget, 'TEXT', point)
  draw(widget, 'POINT', point)
  draw(widget, 'POLYLINE', line)
  draw(widget, 'EXTENT', area.getExtent()!)
  const all = [['polygon'], ['polyline'], ['point'], [widget.nls.text]]
  expect([shownTypes(widget), enabledButtons(), canLeavePage()]).toEqual([all, ['Undo', 'Clear'], false])
  await press('Undo')
  await press('Undo')
  expect([shownTypes(widget), enabledButtons()]).toEqual([
    [[], [], ...all.slice(2)],
    ['Undo', 'Redo', 'Clear'],
  ])
  await press('Redo')
  await press('Redo')
  await press('Clear')
  expect([shownTypes(widget), enabledButtons(), canLeavePage()]).toEqual([[[], [], [], []], ['Undo'], true])
  await press('Undo')
  expect(shownTypes(widget)).toEqual(all)
  widget.destroy()
  expect([shownTypes(widget), canLeavePage()]).toEqual([[], true])
})

it('keeps the tool active after a drawing, and keeps all drawings when closed, even unfinished lines', async () => {
  const widget = await open()
  const mouse = mouseOn(widget.map.root)
  await press('Point')
  for (const count of [1, 2]) {
    await mouse.click([100 * count, 100])
    await expect.poll(() => shownTypes(widget)[2]).toHaveLength(count)
  }
  const drawLine = async () => {
    await press('Polyline')
    await mouse.click([100, 200])
    await mouse.click([200, 250])
    await expect.poll(() => widget.drawBox.drawToolBar!._points.length).toBe(2)
    expect(canLeavePage()).toBe(false)
  }
  await drawLine()
  await press('Circle')
  expect(shownTypes(widget)[1]).toEqual(['polyline'])
  await drawLine()
  // Widgets that are just a button on the map don't interrupt drawing.
  topic.publish('widgetActived', { id: 'zoom', inPanel: false } as Widget)
  expect(widget.map.showInfoWindowOnClick).toBe(false)
  widget.onClose()
  expect([shownTypes(widget), widget.map.showInfoWindowOnClick]).toEqual([
    [[], ['polyline', 'polyline'], ['point', 'point'], []],
    true,
  ])
})

it('undoes the line that is being drawn, not the one before it', async () => {
  const widget = await open()
  const mouse = mouseOn(widget.map.root)
  const startLine = async (vertices: number) => {
    for (let i = 1; i <= vertices; i++) await mouse.click([100 * i, 100 + 50 * i])
    await expect.poll(() => widget.drawBox.drawToolBar!._points.length).toBe(vertices)
  }
  await press('Point')
  await mouse.click([50, 50])
  await expect.poll(() => shownTypes(widget)[2]).toEqual(['point'])
  await press('Polyline')
  for (const vertices of [1, 2]) {
    await startLine(vertices)
    await press('Undo')
    expect([shownTypes(widget), widget.drawBox.drawToolBar!._points]).toEqual([[[], [], ['point'], []], []])
  }
  await press('Redo')
  expect(shownTypes(widget)).toEqual([[], ['polyline'], ['point'], []])
  await startLine(2)
  await press('Clear')
  expect([shownTypes(widget), widget.drawBox.drawToolBar!._points]).toEqual([[[], [], [], []], []])
})

it('draws the text that the user enters, unless it is blank', async () => {
  const widget = await open()
  await press('Text')
  const input = page.getByRole('textbox', { name: 'Text' })
  await userEvent.fill(input, ' ')
  draw(widget, 'TEXT', point)
  expect([shownTypes(widget)[3], document.activeElement]).toEqual([[], input.element()])
  await userEvent.fill(input, '<b>Hydrant</b>')
  draw(widget, 'TEXT', point)
  expect(shownTypes(widget)[3]).toEqual(['<b>Hydrant</b>'])
})

it('measures on the ground, in the selected units', async () => {
  const widget = await open({
    distanceUnits: [{ unit: 'FEET' }, { unit: 'ACRES' }, { unit: 'KILOMETERS' }],
    areaUnits: [{ unit: 'MILES' }],
  })
  const names = (select: HTMLSelectElement) => [...select.options].map(({ text }) => text)
  expect(names(widget.distanceUnitSelect)).toEqual(['Feet', 'Kilometers'])
  expect(names(widget.areaUnitSelect)).toHaveLength(7)
  const boxes = () =>
    ['Show Measurements', 'Distance Units', 'Area Units'].filter((name) =>
      page.getByLabelText(name).query()?.checkVisibility(),
    )
  await press('Point')
  expect(boxes()).toEqual([])
  await press('Line')
  await userEvent.click(page.getByLabelText('Show Measurements'))
  expect(boxes()).toEqual(['Show Measurements', 'Distance Units'])
  await press('Polygon')
  expect(boxes()).toHaveLength(3)

  widget.distanceUnitSelect.value = 'KILOMETERS'
  draw(widget, 'LINE', line)
  draw(widget, 'POLYGON', area)
  // Too short to show with one decimal place.
  draw(
    widget,
    'LINE',
    projectLine([
      [0, 0],
      [0.0001, 0],
    ]),
  )
  // With one decimal place, this would be 0.1.
  draw(
    widget,
    'LINE',
    projectLine([
      [0, 0],
      [0.0013, 0],
    ]),
  )
  await expect.poll(() => shownTypes(widget)[3]).toHaveLength(4)
  expect(shownTypes(widget)[3]).toEqual([
    '55.8 Kilometers',
    '3,085 Square kilometers    222.2 Kilometers',
    '0.011 Kilometers',
    '0.14 Kilometers',
  ])
  await press('Undo')
  await press('Undo')
  await press('Undo')
  expect(shownTypes(widget)).toEqual([[], ['polyline'], [], ['55.8 Kilometers']])
})

it('measures with the geometry service in other projections, and shows the drawing meanwhile', async () => {
  config.defaults.geometryService = new GeometryService(
    `${inject('services')}/server/rest/services/Utilities/Geometry/GeometryServer`,
  )
  // At this latitude, lengths in this projection are twice those on the ground.
  const widget = await open({}, 3395)
  widget.showMeasure.checked = true
  const { drawLayer } = widget.drawBox
  const projectedLine = project(line, { wkid: 3395 })
  draw(widget, 'LINE', projectedLine)
  expect([drawLayer.graphics.length, enabledButtons()]).toEqual([1, ['Undo', 'Clear']])
  await expect.poll(() => shownTypes(widget)[3]).toEqual(['55.8 Kilometers'])
  expect(drawLayer.graphics).toEqual([])
  // Its sides follow parallels. The shortest paths between its corners run up to 450 km farther north.
  const wideArea = [
    [0, 40],
    [0, 60],
    [60, 60],
    [60, 40],
    [0, 40],
  ]
  draw(widget, 'POLYGON', projectArea(wideArea, 3395))
  await expect
    .poll(() => shownTypes(widget)[3]![1])
    .toMatch(/^9,519,\d{3}(\.\d)? Square kilometers {4}12,92\d(\.\d)? Kilometers$/)

  // Undo the last line before its length arrives.
  draw(widget, 'LINE', projectedLine)
  await press('Undo')
  expect([drawLayer.graphics, shownTypes(widget)[1]]).toEqual([[], ['polyline']])

  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(config.defaults.geometryService, 'lengths').mockRejectedValue(new Error('Resting'))
  draw(widget, 'LINE', projectedLine)
  await expect.poll(() => shownTypes(widget)[1]).toHaveLength(2)
  expect([shownTypes(widget)[3]!.length, error.mock.calls.length]).toEqual([2, 1])
})

it('adds its layers to the layer list if configured, and still draws if that fails', async () => {
  const widget = await open({ isOperationalLayer: true })
  const { map } = widget
  const model = await LayerInfos.getInstance(map, map.itemInfo)
  const [collection] = model.getLayerInfoArray()
  expect([collection!.title, collection!.newSubLayers.map(({ title }) => title)]).toEqual([
    '_Results',
    ['Text', 'Points', 'Lines', 'Areas'],
  ])
  draw(widget, 'POINT', point)
  expect(shownTypes(widget)).toEqual([[], [], ['point'], []])
  widget.destroy()
  expect(model.getLayerInfoArray().map(({ title }) => title)).not.toContain('_Results')

  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(LayerInfos, 'getInstance').mockRejectedValue(new Error('No model'))
  const otherWidget = await open({ isOperationalLayer: true })
  draw(otherWidget, 'POINT', point)
  await expect.poll(() => shownTypes(otherWidget)).toEqual([[], [], ['point'], []])
  expect(error).toHaveBeenCalledWith('Can not get LayerInfos instance', expect.any(Error))
})

it('writes text from right to left on right-to-left pages', async () => {
  globalThis.isRTL = true
  document.documentElement.dir = 'rtl'
  const widget = await open()
  draw(widget, 'TEXT', point)
  widget.showMeasure.checked = true
  draw(widget, 'POLYGON', area)
  await expect.poll(() => shownTypes(widget)[3]).toHaveLength(2)
  const { graphics } = widget.map.getLayer(widget.map.graphicsLayerIds[3]!) as GraphicsLayer
  expect(graphics.map(({ symbol }) => (symbol as TextSymbol).rightToLeft)).toEqual([true, true])
  // Isolation characters keep each number with its unit, which runs from left to right.
  expect(shownTypes(widget)[3]![1]).toMatch(/^\u2068.*Square kilometers\u2069 {4}\u2068.*Kilometers\u2069$/)
})

it.each([
  ['1.2', {}, { isOperationalLayer: false }],
  [undefined, { distanceUnits: [] }, { distanceUnits: [], isOperationalLayer: false }],
  ['1.3', { isOperationalLayer: true }, { isOperationalLayer: true }],
])('upgrades a configuration of version %s', (version, stored, expected) => {
  expect(new VersionManager().upgrade(stored, version, '2.0')).toEqual(expected)
})
