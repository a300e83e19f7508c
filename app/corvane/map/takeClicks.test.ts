import { expect, test, vi } from 'vitest'
import Point from '../geometry/Point'
import Graphic from '../graphic'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from './events'
import { openPopupAtClick } from './openPopupsOnClick'
import takeClicks, { areClicksTaken, pauseTools } from './takeClicks'

function mapWith(showInfoWindowOnClick: boolean): CorvaneMap {
  const map = {
    showInfoWindowOnClick,
    infoWindow: { hide() {} },
    setInfoWindowOnClick: (isOn: boolean) => (map.showInfoWindowOnClick = isOn),
  }
  return map as unknown as CorvaneMap
}

test('the last activated tool gets the clicks, and the previous one gets them back afterwards', () => {
  const map = mapWith(true)
  const activeTools = new Set<string>()
  const take = (name: string) =>
    takeClicks(map, () => {
      activeTools.add(name)
      return { remove: () => activeTools.delete(name) }
    })
  const state = () => [[...activeTools].join(), map.showInfoWindowOnClick, areClicksTaken(map)]

  const search = take('search')
  const measure = take('measure')
  expect([...state(), search.isActive, measure.isActive]).toEqual(['measure', false, true, false, true])
  search.reclaim()
  expect(state()).toEqual(['search', false, true])
  const draw = take('draw')
  // Removing a tool that waits doesn't affect the active one.
  search.remove()
  expect(state()).toEqual(['draw', false, true])
  draw.remove()
  draw.remove()
  expect(state()).toEqual(['measure', false, true])
  measure.remove()
  expect(state()).toEqual(['', true, false])
})

test('a tool that loads late waits behind those activated in the meantime', () => {
  const map = mapWith(true)
  const log: string[] = []
  const take = (name: string, time?: number) =>
    takeClicks(
      map,
      () => {
        log.push(name)
        return { remove: () => log.push(`no ${name}`) }
      },
      { time },
    )
  const selectedAt = performance.now()
  expect(areClicksTaken(map, selectedAt)).toBe(false)
  const before = take('before', selectedAt - 1)
  expect(areClicksTaken(map, selectedAt)).toBe(false)
  const measure = take('measure', selectedAt + 1)
  expect(areClicksTaken(map, selectedAt)).toBe(true)
  const late = take('late', selectedAt)
  expect([log.splice(0), late.isActive]).toEqual([['before', 'no before', 'measure'], false])
  measure.remove()
  expect([log, late.isActive, before.isActive]).toEqual([['no measure', 'late'], true, false])
})

test('tools in a hidden panel are suspended, and resume in their old order', () => {
  const map = mapWith(true)
  const [panel, node] = [document.createElement('div'), document.createElement('div')]
  panel.append(node)
  const begin = () => ({ remove() {} })
  const draw = takeClicks(map, begin, { node })
  pauseTools(map, panel, true)
  expect([draw.isActive, areClicksTaken(map), map.showInfoWindowOnClick]).toEqual([false, false, true])
  const measure = takeClicks(map, begin)
  pauseTools(map, panel, false)
  expect([draw.isActive, measure.isActive]).toEqual([false, true])
  measure.remove()
  expect([draw.isActive, map.showInfoWindowOnClick]).toEqual([true, false])
})

test('activating a tool closes an open pop-up, unless the tool was selected earlier and had to load first', () => {
  const map = mapWith(true)
  const hide = vi.spyOn(map.infoWindow, 'hide')
  const begin = () => ({ remove() {} })
  takeClicks(map, begin, { time: performance.now() }).remove()
  expect(hide).not.toHaveBeenCalled()
  const draw = takeClicks(map, begin)
  expect(hide).toHaveBeenCalledOnce()
  // While a tool has the clicks, an open pop-up is that tool's own.
  takeClicks(map, begin).remove()
  draw.reclaim()
  expect(hide).toHaveBeenCalledOnce()
})

test('if pop-ups on click were off before a tool was used, they stay off afterwards', () => {
  const map = mapWith(false)
  takeClicks(map, () => ({ remove() {} })).remove()
  expect(map.showInfoWindowOnClick).toBe(false)
})

test.each([false, true])(
  'a late response opens no pop-up if a tool has been activated since: %s',
  async (isTaken) => {
    const point = new Point(0, 0)
    let respond!: (found: Graphic[]) => void
    const response = new Promise<Graphic[]>((resolve) => (respond = resolve))
    const layer = { _isShownAt: () => true, _featuresAt: () => [response] }
    const show = vi.fn()
    const map = Object.assign(mapWith(true), {
      layerIds: ['parcels'],
      getLayer: () => layer,
      _graphicsAt: () => [],
      getResolution: () => 1,
    })
    Object.assign(map.infoWindow, { setTitle() {}, setContent() {}, show })
    const event = { mapPoint: point, screenPoint: { x: 0, y: 0 } }
    openPopupAtClick.call(map as unknown as CorvaneMap, event as unknown as MapPointerEvent)
    await new Promise((resolve) => setTimeout(resolve, 5))
    if (isTaken) takeClicks(map as unknown as CorvaneMap, () => ({ remove() {} }))
    respond([new Graphic(point)])
    await new Promise((resolve) => setTimeout(resolve, 50))
    expect(show).toHaveBeenCalledTimes(isTaken ? 0 : 1)
  },
)
