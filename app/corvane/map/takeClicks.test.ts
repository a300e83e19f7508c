import { expect, test, vi } from 'vitest'
import Point from '../geometry/Point'
import Graphic from '../graphic'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from './events'
import { openPopupOfClick } from './openPopupsOnClick'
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
  const atWork = new Set<string>()
  const take = (name: string) =>
    takeClicks(map, () => {
      atWork.add(name)
      return { remove: () => atWork.delete(name) }
    })
  const state = () => [[...atWork].join(), map.showInfoWindowOnClick, areClicksTaken(map)]

  const search = take('search')
  const measure = take('measure')
  expect([...state(), search.areMine, measure.areMine]).toEqual(['measure', false, true, false, true])
  search.takeAgain()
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
  const begun: string[] = []
  const take = (name: string, time?: number) =>
    takeClicks(
      map,
      () => {
        begun.push(name)
        return { remove: () => begun.push(`no ${name}`) }
      },
      { time },
    )
  const wanted = performance.now()
  expect(areClicksTaken(map, wanted)).toBe(false)
  const before = take('before', wanted - 1)
  expect(areClicksTaken(map, wanted)).toBe(false)
  const measure = take('measure', wanted + 1)
  expect(areClicksTaken(map, wanted)).toBe(true)
  const late = take('late', wanted)
  expect([begun.splice(0), late.areMine]).toEqual([['before', 'no before', 'measure'], false])
  measure.remove()
  expect([begun, late.areMine, before.areMine]).toEqual([['no measure', 'late'], true, false])
})

test('tools in a hidden panel are suspended, and resume in their old order', () => {
  const map = mapWith(true)
  const [panel, node] = [document.createElement('div'), document.createElement('div')]
  panel.append(node)
  const idle = () => ({ remove() {} })
  const draw = takeClicks(map, idle, { node })
  pauseTools(map, panel, true)
  expect([draw.areMine, areClicksTaken(map), map.showInfoWindowOnClick]).toEqual([false, false, true])
  const measure = takeClicks(map, idle)
  pauseTools(map, panel, false)
  expect([draw.areMine, measure.areMine]).toEqual([false, true])
  measure.remove()
  expect([draw.areMine, map.showInfoWindowOnClick]).toEqual([true, false])
})

test('activating a tool closes an open pop-up, unless the tool was selected earlier and had to load first', () => {
  const map = mapWith(true)
  const hide = vi.spyOn(map.infoWindow, 'hide')
  const idle = () => ({ remove() {} })
  takeClicks(map, idle, { time: performance.now() }).remove()
  expect(hide).not.toHaveBeenCalled()
  const draw = takeClicks(map, idle)
  expect(hide).toHaveBeenCalledOnce()
  // While a tool has the clicks, an open pop-up is that tool's own.
  takeClicks(map, idle).remove()
  draw.takeAgain()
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
    const place = new Point(0, 0)
    let answer!: (found: Graphic[]) => void
    const answering = new Promise<Graphic[]>((resolve) => (answer = resolve))
    const layer = { _isShownAt: () => true, _featuresAt: () => [answering] }
    const show = vi.fn()
    const map = Object.assign(mapWith(true), {
      layerIds: ['parcels'],
      getLayer: () => layer,
      _graphicsAt: () => [],
      getResolution: () => 1,
    })
    Object.assign(map.infoWindow, { setTitle() {}, setContent() {}, show })
    const event = { mapPoint: place, screenPoint: { x: 0, y: 0 } }
    openPopupOfClick.call(map as unknown as CorvaneMap, event as unknown as MapPointerEvent)
    await new Promise((resolve) => setTimeout(resolve, 5))
    if (isTaken) takeClicks(map as unknown as CorvaneMap, () => ({ remove() {} }))
    answer([new Graphic(place)])
    await new Promise((resolve) => setTimeout(resolve, 50))
    expect(show).toHaveBeenCalledTimes(isTaken ? 0 : 1)
  },
)
