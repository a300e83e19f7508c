import type CorvaneMap from 'corvane/map'
import { noCover } from 'corvane/map/ViewState'
import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import topic from 'toolkit/topic'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Position } from './AppConfig'
import room from './room'
import freshPage, { makeMapElement } from './testPage'

const ends: Position['bottom'][] = []
const taken: Handle[] = []
let following: Handle
let element: HTMLElement
let map: CorvaneMap

beforeEach(() => {
  element = makeMapElement()
  freshPage({ width: 800, height: 600 }).append(element)
  const root = make('div', 'corvane-map')
  root.style.cssText = 'position: absolute; inset: 0'
  element.append(root)
  map = { root, coverChanged: vi.fn(), measureCover: () => noCover } as unknown as CorvaneMap
  room.setMap(map)
  following = topic.subscribe('changeMapPosition', ({ bottom }) => void ends.push(bottom))
})
afterEach(() => {
  for (const handle of taken.splice(0)) handle.remove()
  following.remove()
  ends.length = 0
})

function take(height: number, isBar?: boolean) {
  const edge = room.takeLowerEdge(() => 22, isBar)
  taken.push(edge)
  edge.rise(height)
  return edge
}

test('the map always ends above everything below it, even if other code resets its lower edge', () => {
  const bar = take(140)
  const table = take(200, false)
  // The table is on top of the bar, and both are above the footer.
  expect(ends).toEqual([140, 318])
  topic.publish('changeMapPosition', { bottom: 0 })
  expect(ends.at(-1)).toBe(318)
  bar.remove()
  expect(ends.at(-1)).toBe(200)
  table.remove()
  table.remove()
  expect(ends.at(-1)).toBe(22)
  topic.publish('changeMapPosition', { bottom: 0 })
  expect(ends.at(-1)).toBe(0)
})

const lay = (style: string, className = 'kesto-widget') => {
  const node = make('div', className)
  node.style.cssText = `position: absolute; ${style}`
  element.append(node)
  return node
}
const clear = () =>
  ['top', 'right', 'bottom', 'left'].map((side) =>
    Number.parseFloat(document.documentElement.style.getPropertyValue(`--clear-${side}`)),
  )

test('a panel that is opened over the map covers it until it closes, and tools make room for it, but not for a dock', () => {
  const tool = lay('bottom: 70px; left: 0; width: 40px; height: 20px')
  taken.push(room.lieOver(lay('inset: auto 0 0; height: 60px'), 'dock'))
  const panel = room.lieOver(lay('inset: auto 0 0; height: 300px'))
  room.tell()
  expect([map.measureCover().bottom, clear()]).toEqual([300, [0, 0, 240, 0]])
  // If the layout already has its tools beside the panel, they stay there.
  tool.style.bottom = '310px'
  room.tell()
  expect(clear()).toEqual([0, 0, 0, 0])
  panel.remove()
  expect([map.measureCover().bottom, clear()]).toEqual([60, [0, 0, 0, 0]])
})

test('on phones, a place that the map moves to is shown beside a search box across the map', () => {
  taken.push(room.standAcross(lay('left: 60px; right: 10px; top: 10px; height: 40px')))
  const covered = () => [map.measureCover(noCover).top, map.measureCover().top]
  expect(covered()).toEqual([0, 0])
  appInfo.isRunInMobile = true
  expect(covered()).toEqual([50, 0])
  appInfo.isRunInMobile = false
})

test('an element that is being animated counts with its final size', () => {
  const box = lay('inset: auto 0 0; height: 300px')
  box.animate({ height: ['60px', '300px'] }, 10_000)
  taken.push(room.lieOver(box))
  expect(map.measureCover().bottom).toBeCloseTo(300, 0)
  expect(box.offsetHeight).toBeLessThan(100)
})

test('a button at the edge moves aside for icons of the layout, and returns later', () => {
  const button = lay('bottom: 0; left: 380px; width: 40px; height: 20px', '')
  const icons = lay('bottom: 0; left: 300px; width: 200px; height: 45px')
  taken.push(room.standFree(button))
  const { left, right, bottom } = button.getBoundingClientRect()
  const beside = icons.getBoundingClientRect()
  expect([right <= beside.left || left >= beside.right, bottom]).toEqual([true, beside.bottom])
  icons.remove()
  room.tell()
  expect(button.style.translate).toBe('')
})

test('tools under a widget that keeps its corner move beside it in the same order, and return later', () => {
  const at = (right: number) => `bottom: 20px; right: ${right}px; width: 40px; height: 40px`
  // The last one is an empty slot in the builder.
  const row = [lay(at(0)), lay(at(45)), lay(at(90), 'kesto-widget-placeholder')]
  const other = lay('top: 0; right: 0; width: 40px; height: 40px')
  const places = () => [...row, other].map((node) => Math.round(node.getBoundingClientRect().right))
  const before = places()
  const summary = lay('bottom: 0; right: 0; width: 60px; height: 200px')
  const standing = room.lieOver(summary)
  room.tell()
  const beside = before.map((right, n) => (n < 3 ? right - 72 : right))
  expect(places()).toEqual(beside)
  // The page is now too narrow to move the row to the side.
  row[2]!.style.width = '690px'
  room.tell()
  expect(row.map((node) => node.style.translate)).toEqual(Array(3).fill('0px -192px'))
  summary.remove()
  standing.remove()
  row[2]!.style.width = '40px'
  expect(places()).toEqual(before)
})

test('tools move beside a foldable element in a corner, small or large, and notices appear above tools at the edge', () => {
  const zoom = lay('top: 10px; right: 10px; width: 30px; height: 60px')
  const overview = lay('top: 0; right: 0')
  const control = make('div')
  control.style.cssText = 'position: absolute; top: 0; right: 0; width: 26px; height: 26px'
  overview.append(control)
  // All widgets that open without a panel are registered this way.
  taken.push(room.standFree(overview))
  // Simulate that the element moved aside before it took the corner.
  overview.style.translate = '-40px 0px'
  const corner = room.takeCorner(control)
  const gap = () => control.getBoundingClientRect().left - zoom.getBoundingClientRect().right
  room.arrange()
  expect([gap() >= 0, overview.style.translate]).toEqual([true, ''])
  control.style.width = control.style.height = overview.style.width = overview.style.height = '200px'
  room.arrange()
  expect([gap() >= 0, overview.style.translate]).toEqual([true, ''])
  corner.remove()
  expect(zoom.style.translate).toBe('')
  overview.remove()

  const foot = () => document.documentElement.style.getPropertyValue('--tools-at-foot')
  const scale = lay('bottom: 40px; left: 0; width: 100px; height: 30px')
  const standing = room.standFree(scale)
  room.arrange()
  expect(foot()).toBe('70px')
  standing.remove()
  room.arrange()
  expect(foot()).toBe('0px')
})

test('notices appear beside the tools in the visible part of the map', () => {
  appInfo.isRunInMobile = true
  map.measureCover = () => ({ ...noCover, right: 400 })
  lay('bottom: 20px; left: 350px; width: 40px; height: 40px')
  room.arrange()
  const { style } = document.documentElement
  expect(['left', 'right'].map((side) => style.getPropertyValue(`--tools-at-${side}`))).toEqual([
    '0px',
    '50px',
  ])
  appInfo.isRunInMobile = false
})

test("an element that was pushed over the page's edge to make room for a panel moves back", () => {
  const menu = lay('bottom: 0; left: -185px; width: 240px; height: 90px')
  taken.push(room.standFree(menu))
  expect(menu.style.translate).toBe('192px')
})

test("contents below the visible part of a panel aren't in the way of anything", () => {
  const panel = lay('top: 100px; left: 300px; width: 200px; height: 200px; overflow: auto', 'kesto-panel')
  const button = lay('bottom: 0; left: 380px; width: 40px; height: 20px', '')
  const contents = make('div', 'kesto-widget')
  contents.style.height = '900px'
  panel.append(contents)
  taken.push(room.standFree(button))
  expect(button.style.translate).toBe('')
})

test("elements that move aside don't cover each other, and are marked if there is no room for them", () => {
  const place = 'bottom: 0; left: 100px; width: 100px; height: 20px'
  const [text, button] = [lay(place, ''), lay(place, '')]
  taken.push(room.standFree(text), room.standFree(button))
  expect([button.style.translate, text.style.translate]).toEqual(['', '0px -24px'])
  const panel = lay('inset: 0 0 100px')
  const strip = lay('inset: auto 0 0; height: 100px')
  room.tell()
  expect(text.className).toContain('kesto-without-room')
  panel.remove()
  strip.remove()
  room.tell()
  expect(text.className).not.toContain('kesto-without-room')
})

test('an element that has moved aside stays there while its text grows and shrinks', () => {
  const text = lay('bottom: 0; left: 100px; width: 116px; height: 20px', '')
  for (const place of ['left: 0; width: 48px', 'left: 160px; width: 300px'])
    lay(`bottom: 0; height: 10px; ${place}`)
  taken.push(room.standFree(text))
  expect(text.style.translate).toBe('0px -16px')
  text.style.width = '100px'
  room.tell()
  expect(text.style.translate).toBe('0px -16px')
})
