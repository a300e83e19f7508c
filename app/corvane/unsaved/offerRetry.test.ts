import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import Point from '../geometry/Point'
import { plainMap } from '../layers/drawing/plainMap.fixture'
import type CorvaneMap from '../map'
import offerRetry from './offerRetry'

let map: CorvaneMap
beforeEach(async () => {
  map = plainMap(390, 500)
  await vi.waitUntil(() => map.loaded)
})
afterEach(() => {
  map.destroy()
  map.container.remove()
})

const notices = () => [...map.root.querySelectorAll<HTMLElement>('.corvaneMapNotices .notice')]
const clickButton = (name: string, index = 0) =>
  [...notices()[0]!.querySelectorAll('button')]
    .filter(({ textContent }) => textContent === name)
    [index]!.click()
/** Whether the browser would ask before the user leaves the page. */
const promptsBeforeUnload = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }))

it('one notice lists all unsaved work until it is saved or discarded', () => {
  const work = ['Lamp', 'Photo', 'Bench'].map((text) => {
    const callbacks = { tryAgain: vi.fn(), discard: vi.fn() }
    const handle = offerRetry(map, text, [new Point(0, 0, 102100)], callbacks.tryAgain, callbacks.discard)
    return { ...callbacks, handle }
  })
  const [lamp, photo, bench] = work as [(typeof work)[0], (typeof work)[0], (typeof work)[0]]
  expect(notices()).toHaveLength(1)
  const list = () => notices()[0]!.querySelector('ul')!
  expect([notices()[0]!.textContent, list().hidden]).toEqual([expect.stringMatching(/^3 changes wait/), true])
  clickButton('3 changes waiting')
  expect([list().hidden, map.graphics.graphics.length, promptsBeforeUnload()]).toEqual([false, 3, true])

  clickButton('Discard', 1)
  // The second click of a double click would hit the button that has moved there.
  for (const button of notices()[0]!.querySelectorAll('button'))
    button.dispatchEvent(new MouseEvent('click', { detail: 2 }))
  expect([photo.discard.mock.calls.length, list().textContent]).toEqual([1, 'LampDiscardBenchDiscard'])
  // Work that was saved in another way is removed from the list.
  bench.handle.remove()
  expect([notices()[0]!.firstChild!.textContent, map.graphics.graphics.length]).toEqual(['Lamp', 1])
  clickButton('Try again')
  expect([notices(), map.graphics.graphics.length, promptsBeforeUnload()]).toEqual([[], 0, false])
  expect([lamp.tryAgain.mock.calls, bench.tryAgain.mock.calls]).toEqual([[[true]], []])
})

it('all work is sent again when the network is back, and stays in the list if that fails', () => {
  let isDown = true
  const saved: [string, boolean][] = []
  const save = (name: string, isManual: boolean) => {
    if (isDown) offerRetry(map, name, [], (isManualRetry) => save(name, isManualRetry))
    else saved.push([name, isManual])
  }
  for (const name of ['Lamp', 'Photo']) save(name, true)
  window.dispatchEvent(new Event('online'))
  expect([saved, notices().length]).toEqual([[], 1])
  isDown = false
  window.dispatchEvent(new Event('online'))
  expect([saved, notices()]).toEqual([
    [
      ['Lamp', false],
      ['Photo', false],
    ],
    [],
  ])
})

it('the browser no longer asks before the user leaves the page once the map is gone', () => {
  offerRetry(map, 'Lamp', [new Point(0, 0, 102100)], () => {})
  expect(promptsBeforeUnload()).toBe(true)
  map.destroy()
  expect(promptsBeforeUnload()).toBe(false)
})
