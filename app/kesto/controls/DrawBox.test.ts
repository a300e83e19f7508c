import Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import InfoTemplate from 'corvane/InfoTemplate'
import { plainMap } from 'corvane/layers/drawing/plainMap.fixture'
import type CorvaneMap from 'corvane/map'
import takeClicks from 'corvane/map/takeClicks'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import { mouseOn } from 'corvane/toolbars/draw/pointers.fixture'
import { after } from 'toolkit/aspect'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import freshPage from '../testPage'
import DrawBox, { type DrawBoxOptions } from './DrawBox'

let layout: HTMLElement
let map: CorvaneMap
let mouse: ReturnType<typeof mouseOn>

beforeEach(() => {
  layout = freshPage()
  map = plainMap(400, 300, { center: new Point(0, 0, 102100), scale: 1e7 })
  layout.append(map.container)
  mouse = mouseOn(map.root)
})
afterEach(() => map.destroy())

const make = (options: DrawBoxOptions = {}) => new DrawBox({ map, ...options }).placeAt(layout)
const item = ({ domNode }: DrawBox, name: string) =>
  domNode.querySelector<HTMLElement>(`[data-geotype="${name}"]`)!
const getActiveTools = ({ domNode }: DrawBox) =>
  [...domNode.querySelectorAll<HTMLElement>('.kesto-state-active')].map(({ dataset }) => dataset['geotype'])

test('offers the tools for the given types of geometry, or exactly the listed tools', () => {
  const toolNames = (options: DrawBoxOptions) =>
    [...make(options).domNode.querySelectorAll<HTMLElement>('.draw-item:not([hidden])')]
      .map(({ dataset }) => dataset['geotype'])
      .join(' ')
  const lines = 'LINE POLYLINE FREEHAND_POLYLINE'
  const areas = 'TRIANGLE EXTENT CIRCLE ELLIPSE POLYGON FREEHAND_POLYGON'
  expect(toolNames({})).toBe(`POINT ${lines} ${areas}`)
  expect(toolNames({ types: ['polygon'] })).toBe(areas)
  expect(toolNames({ types: ['text'], geoTypes: [] })).toBe('TEXT')
  expect(toolNames({ types: ['polygon'], geoTypes: ['EXTENT'] })).toBe('EXTENT')
  expect(make({ showClear: 'true' as unknown as boolean }).btnClear.hidden).toBe(true)
})

test('on a map with two draw boxes, the tool selected last gets the clicks, and then the first tool gets them back', async () => {
  const [first, second] = [make(), make()]
  await userEvent.click(item(first, 'POLYGON'))
  await userEvent.click(item(second, 'POINT'))
  expect([getActiveTools(first), getActiveTools(second)]).toEqual([[], ['POINT']])
  await mouse.click([100, 100])
  await expect.poll(() => second.drawLayer.graphics.length).toBe(1)
  expect([first.drawLayer.graphics, getActiveTools(first)]).toEqual([[], ['POLYGON']])
  await mouse.click([100, 100], [200, 100], [200, 200], [200, 200])
  await expect.poll(() => first.drawLayer.graphics.length).toBe(1)
  expect([second.drawLayer.graphics.length, map.showInfoWindowOnClick]).toEqual([1, true])
})

test('draws with the selected tool, and none of its clicks opens a pop-up, not even the last', async () => {
  const box = make()
  const show = vi.spyOn(map.infoWindow, 'show')
  const hugeSymbol = new SimpleMarkerSymbol('square', 1000)
  const template = new InfoTemplate('Here', 'It is')
  const hit = new Graphic(new Point(0, 0, 102100), hugeSymbol, {}, template)
  map.graphics.add(hit)
  const ends: unknown[] = []
  box.on('draw-end', (graphic, geotype, commontype) =>
    ends.push([graphic.geometry!.type, geotype, commontype, map.showInfoWindowOnClick, getActiveTools(box)]),
  )
  const onSelect = vi.fn()
  after(box, 'onIconSelected', onSelect)

  await userEvent.click(item(box, 'POINT'))
  expect(onSelect).toHaveBeenCalledWith(item(box, 'POINT'), 'POINT', 'point')
  expect([getActiveTools(box), map.showInfoWindowOnClick]).toEqual([['POINT'], false])
  await mouse.click([100, 100])
  await expect.poll(() => ends.length).toBe(1)
  await userEvent.click(item(box, 'POLYGON'))
  await mouse.click([100, 100], [200, 100], [200, 200], [200, 200])
  await userEvent.click(item(box, 'CIRCLE'))
  await mouse.click([300, 200])
  await expect.poll(() => ends.length).toBe(3)
  await userEvent.click(item(box, 'EXTENT'))
  await mouse.drag([100, 100], [150, 150], [200, 200])
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect(ends).toEqual([
    ['point', 'POINT', 'point', true, []],
    ['polygon', 'POLYGON', 'polygon', true, []],
    ['polygon', 'CIRCLE', 'polygon', true, []],
    ['polygon', 'EXTENT', 'polygon', true, []],
  ])
  expect(show).not.toHaveBeenCalled()
  expect(box.drawLayer.graphics.map(({ symbol }) => symbol)).toEqual([
    box.pointSymbol,
    ...Array(3).fill(box.polygonSymbol),
  ])
  await mouse.click([200, 150])
  await expect.poll(() => show.mock.calls.length).toBeGreaterThan(0)
})

test('can stay active after drawing and keep only the last graphic, and a link clears the drawing', async () => {
  const textSymbol = new SimpleMarkerSymbol()
  const box = make({ keepOneGraphic: true, deactivateAfterDrawing: false, showClear: true, textSymbol })
  const onClear = vi.fn()
  box.on('clear', onClear)
  const onDrawEnd = vi.fn()
  after(box, 'onDrawEnd', onDrawEnd)
  box.activate('TEXT')
  for (const count of [1, 2]) {
    await mouse.click([100 * count, 100])
    await expect.poll(() => onDrawEnd.mock.calls.length).toBe(count)
  }
  const [last] = box.drawLayer.graphics
  expect([box.drawLayer.graphics.length, last!.symbol, getActiveTools(box)]).toEqual([
    1,
    textSymbol,
    ['TEXT'],
  ])
  expect(onDrawEnd).toHaveBeenLastCalledWith(last, 'TEXT', 'text')
  expect(onClear).not.toHaveBeenCalled()
  await userEvent.click(box.btnClear)
  expect([box.drawLayer.graphics, onClear.mock.calls.length]).toEqual([[], 1])
})

test('clicking the active tool or destroying the box stops drawing and restores pop-ups', async () => {
  const box = make({ drawLayerId: 'sketches' })
  expect(map.getLayer('sketches')).toBe(box.drawLayer)
  item(box, 'LINE').focus()
  await userEvent.keyboard('{Enter}')
  expect([getActiveTools(box), map.isPan, map.showInfoWindowOnClick]).toEqual([['LINE'], false, false])
  await userEvent.keyboard(' ')
  expect([getActiveTools(box), map.isPan, map.showInfoWindowOnClick]).toEqual([[], true, true])
  box.activate('CIRCLE')
  box.destroy()
  expect([map.isPan, map.showInfoWindowOnClick, map.getLayer('sketches')]).toEqual([true, true, undefined])

  map.setInfoWindowOnClick(false)
  make().destroy()
  expect(map.showInfoWindowOnClick).toBe(false)

  map.setInfoWindowOnClick(true)
  takeClicks(map, () => ({ remove() {} }))
  make().reset()
  expect(map.showInfoWindowOnClick).toBe(false)
})
