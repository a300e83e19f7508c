/*
 * Runs the shared overlay manager against real elements on a page of 800 by 600 pixels and checks
 * the positions, covers and offsets that result. Before each test, the manager gets a new stub
 * map; elements are then added, registered and measured through their styles, their boxes or the
 * properties on the root element. The manager outlives each test, so handles that a test doesn't
 * remove itself go into a shared list that is emptied afterwards. Expected moves are multiples of
 * 8 pixels, and vertical distance costs four times as much as horizontal.
 */
import type CorvaneMap from 'corvane/map'
import { noCover } from 'corvane/map/ViewState'
import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import topic from 'toolkit/topic'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Position } from './AppConfig'
import overlays from './overlays'
import freshPage, { makeMapElement } from './testPage'

const bottoms: Position['bottom'][] = []
const registered: Handle[] = []
let subscription: Handle
let element: HTMLElement
let map: CorvaneMap

beforeEach(() => {
  element = makeMapElement()
  freshPage({ width: 800, height: 600 }).append(element)
  const root = make('div', 'corvane-map')
  root.style.cssText = 'position: absolute; inset: 0'
  element.append(root)
  // The stub has just what the manager uses. setMap replaces measureCover, so tests that call it
  // later get the manager's own measurement.
  map = { root, coverChanged: vi.fn(), measureCover: () => noCover } as unknown as CorvaneMap
  overlays.setMap(map)
  subscription = topic.subscribe('changeMapPosition', ({ bottom }) => void bottoms.push(bottom))
})
afterEach(() => {
  // This comes before the list of positions is cleared, because removing a reservation publishes
  // another position.
  for (const handle of registered.splice(0)) handle.remove()
  subscription.remove()
  bottoms.length = 0
})

/**
 * The map ends at 22 by default, and a bar's height includes that: a bar of 140 adds only 118 to
 * what is stacked on it.
 */
function reserve(height: number, isBar?: boolean) {
  const reservation = overlays.reserveBottom(() => 22, isBar)
  registered.push(reservation)
  reservation.setHeight(height)
  return reservation
}

test('the map always ends above everything below it, even if other code resets its lower edge', () => {
  // The table ends at 200 + 118 = 318. Each call of setHeight publishes once, as the manager only
  // answers positions that are lower than its own.
  const bar = reserve(140)
  const table = reserve(200, false)
  // The table is on top of the bar, and both are above the footer.
  expect(bottoms).toEqual([140, 318])
  topic.publish('changeMapPosition', { bottom: 0 })
  expect(bottoms.at(-1)).toBe(318)
  bar.remove()
  expect(bottoms.at(-1)).toBe(200)
  table.remove()
  // Removing a handle again publishes nothing. With no reservation left, the manager has stopped
  // listening, so the 0 published below stands.
  table.remove()
  expect(bottoms.at(-1)).toBe(22)
  topic.publish('changeMapPosition', { bottom: 0 })
  expect(bottoms.at(-1)).toBe(0)
})

/**
 * With the default class, an element counts as a tool that others must avoid. With an empty class,
 * the manager only knows it if it is registered.
 */
const addElement = (style: string, className = 'kesto-widget') => {
  const node = make('div', className)
  node.style.cssText = `position: absolute; ${style}`
  element.append(node)
  return node
}
const getClearances = () =>
  ['top', 'right', 'bottom', 'left'].map((side) =>
    Number.parseFloat(document.documentElement.style.getPropertyValue(`--clear-${side}`)),
  )

test('a panel that is opened over the map covers it until it closes, and tools make room for it, but not for a dock', () => {
  const tool = addElement('bottom: 70px; left: 0; width: 40px; height: 20px')
  registered.push(overlays.registerCover(addElement('inset: auto 0 0; height: 60px'), 'dock'))
  const panel = overlays.registerCover(addElement('inset: auto 0 0; height: 300px'))
  // Registering a cover only starts observing its size, and the observer reports later, so the
  // test updates by hand. The tool is 70 above the edge, less than the 300 covered, so it needs
  // clearance: 300 minus the dock's 60 is 240.
  overlays.update()
  expect([map.measureCover().bottom, getClearances()]).toEqual([300, [0, 0, 240, 0]])
  // If the layout already has its tools beside the panel, they stay there.
  tool.style.bottom = '310px'
  overlays.update()
  expect(getClearances()).toEqual([0, 0, 0, 0])
  // Removing the handle updates at once. The tool at 310 is beyond the dock's 60, so it still
  // needs no clearance.
  panel.remove()
  expect([map.measureCover().bottom, getClearances()]).toEqual([60, [0, 0, 0, 0]])
})

test('on phones, a location that the map moves to appears below a search box that spans the map', () => {
  registered.push(overlays.registerWideTool(addElement('left: 60px; right: 10px; top: 10px; height: 40px')))
  // Only the first call passes a target, and wide tools count only with one. On phones, the box
  // then covers 10 + 40 = 50 at the top.
  const getCoveredTops = () => [map.measureCover(noCover).top, map.measureCover().top]
  expect(getCoveredTops()).toEqual([0, 0])
  appInfo.isRunInMobile = true
  expect(getCoveredTops()).toEqual([50, 0])
  // The flag is global, so it has to be set back for the tests that follow.
  appInfo.isRunInMobile = false
})

test('an element that is being animated counts with its final size', () => {
  const box = addElement('inset: auto 0 0; height: 300px')
  box.animate({ height: ['60px', '300px'] }, 10_000)
  registered.push(overlays.registerCover(box))
  expect(map.measureCover().bottom).toBeCloseTo(300, 0)
  // Measuring jumps to the end of the animation and must restore its time, so the element is still
  // near its initial 60 pixels here.
  expect(box.offsetHeight).toBeLessThan(100)
})

test('a button at the edge moves aside for icons of the layout, and returns later', () => {
  const button = addElement('bottom: 0; left: 380px; width: 40px; height: 20px', '')
  const icons = addElement('bottom: 0; left: 300px; width: 200px; height: 45px')
  registered.push(overlays.registerMovable(button))
  const { left, right, bottom } = button.getBoundingClientRect()
  const iconsBox = icons.getBoundingClientRect()
  // Either side is accepted, because both are 120 pixels away. Moving up by 48 would cost 4 × 48 =
  // 192.
  expect([right <= iconsBox.left || left >= iconsBox.right, bottom]).toEqual([true, iconsBox.bottom])
  icons.remove()
  overlays.update()
  expect(button.style.translate).toBe('')
})

test('tools under a widget that keeps its corner move beside it in the same order, and return later', () => {
  const styleAt = (right: number) => `bottom: 20px; right: ${right}px; width: 40px; height: 40px`
  // The last one is an empty slot in the builder.
  const row = [
    addElement(styleAt(0)),
    addElement(styleAt(45)),
    addElement(styleAt(90), 'kesto-widget-placeholder'),
  ]
  const other = addElement('top: 0; right: 0; width: 40px; height: 40px')
  const getRightEdges = () => [...row, other].map((node) => Math.round(node.getBoundingClientRect().right))
  const before = getRightEdges()
  const summary = addElement('bottom: 0; right: 0; width: 60px; height: 200px')
  // The widget overlaps the first two tools. The third is only 5 pixels from the second, so it
  // moves along.
  const registration = overlays.registerCover(summary)
  overlays.update()
  // The widget is 60 wide and gets a gap of 8, so the row has to move by 68, which becomes 72 in
  // steps of 8. The tool in the upper corner is too far away to join.
  const shifted = before.map((right, n) => (n < 3 ? right - 72 : right))
  expect(getRightEdges()).toEqual(shifted)
  // The page is now too narrow to move the row to the side.
  row[2]!.style.width = '690px'
  // Only 20 pixels are left beside the row, so it moves up: from 20 to at least 208 above the edge
  // takes 188, rounded up to 192.
  overlays.update()
  expect(row.map((node) => node.style.translate)).toEqual(Array(3).fill('0px -192px'))
  summary.remove()
  registration.remove()
  row[2]!.style.width = '40px'
  expect(getRightEdges()).toEqual(before)
})

test('tools move beside a foldable element in a corner, small or large, and notices appear above tools at the edge', () => {
  const zoom = addElement('top: 10px; right: 10px; width: 30px; height: 60px')
  const overview = addElement('top: 0; right: 0')
  const control = make('div')
  control.style.cssText = 'position: absolute; top: 0; right: 0; width: 26px; height: 26px'
  overview.append(control)
  // All widgets that open without a panel are registered this way.
  registered.push(overlays.registerMovable(overview))
  // Simulate that the element moved aside before it took the corner.
  overview.style.translate = '-40px 0px'
  // Registering a corner doesn't arrange anything yet. As the overview contains the corner,
  // arranging resets its offset and then leaves it in place, and the zoom tool moves instead.
  const corner = overlays.registerCorner(control)
  const gap = () => control.getBoundingClientRect().left - zoom.getBoundingClientRect().right
  overlays.arrange()
  expect([gap() >= 0, overview.style.translate]).toEqual([true, ''])
  control.style.width = control.style.height = overview.style.width = overview.style.height = '200px'
  overlays.arrange()
  expect([gap() >= 0, overview.style.translate]).toEqual([true, ''])
  // The overview is still movable, but no longer holds a corner, so now it gives way and the zoom
  // tool returns.
  corner.remove()
  expect(zoom.style.translate).toBe('')
  overview.remove()

  const getToolsHeight = () => document.documentElement.style.getPropertyValue('--tools-at-bottom')
  const scale = addElement('bottom: 40px; left: 0; width: 100px; height: 30px')
  const registration = overlays.registerMovable(scale)
  overlays.arrange()
  // The top of the scale is 40 + 30 = 70 above the edge. Only registered movable elements count
  // here, so removing the handle gives 0 although the scale stays on the page.
  expect(getToolsHeight()).toBe('70px')
  registration.remove()
  overlays.arrange()
  expect(getToolsHeight()).toBe('0px')
})

test('notices appear beside the tools in the visible part of the map', () => {
  appInfo.isRunInMobile = true
  // This has to follow setMap, which would overwrite it. The visible part ends at 400, so a tool
  // that starts at 350 takes up 50 on the right.
  map.measureCover = () => ({ ...noCover, right: 400 })
  addElement('bottom: 20px; left: 350px; width: 40px; height: 40px')
  overlays.arrange()
  const { style } = document.documentElement
  expect(['left', 'right'].map((side) => style.getPropertyValue(`--tools-at-${side}`))).toEqual([
    '0px',
    '50px',
  ])
  appInfo.isRunInMobile = false
})

test("an element that was pushed over the page's edge to make room for a panel moves back", () => {
  const menu = addElement('bottom: 0; left: -185px; width: 240px; height: 90px')
  registered.push(overlays.registerMovable(menu))
  // The left edge is 185 pixels outside, and 24 steps of 8 are the first to bring it back. Moving
  // up can't help, because the areas beside the page count as obstacles over its full height.
  expect(menu.style.translate).toBe('192px')
})

// The contents reach from 100 to 1000 and would cover the button, but the panel itself ends at
// 300.
test("contents that are scrolled out of a panel's view don't push other elements aside", () => {
  const panel = addElement(
    'top: 100px; left: 300px; width: 200px; height: 200px; overflow: auto',
    'kesto-panel',
  )
  const button = addElement('bottom: 0; left: 380px; width: 40px; height: 20px', '')
  const contents = make('div', 'kesto-widget')
  contents.style.height = '900px'
  panel.append(contents)
  registered.push(overlays.registerMovable(button))
  expect(button.style.translate).toBe('')
})

test("elements that move aside don't cover each other, and are marked if there is no room for them", () => {
  const style = 'bottom: 0; left: 100px; width: 100px; height: 20px'
  const [text, button] = [addElement(style, ''), addElement(style, '')]
  registered.push(overlays.registerMovable(text), overlays.registerMovable(button))
  // The element registered last is placed first and keeps its position. For the other, 24 up costs
  // 96, less than 104 to the right, and the 100 pixels on its left are too few for whole steps.
  expect([button.style.translate, text.style.translate]).toEqual(['', '0px -24px'])
  // Two elements fill the page together, because a single one that covers 90% of it or more would
  // be ignored as an obstacle.
  const panel = addElement('inset: 0 0 100px')
  const strip = addElement('inset: auto 0 0; height: 100px')
  overlays.update()
  expect(text.className).toContain('kesto-without-room')
  panel.remove()
  strip.remove()
  overlays.update()
  expect(text.className).not.toContain('kesto-without-room')
})

test('an element that has moved aside stays there while its text grows and shrinks', () => {
  const text = addElement('bottom: 0; left: 100px; width: 116px; height: 20px', '')
  // These leave a gap from 48 to 160, which is 112 wide: too narrow for a text of 116, but enough
  // for 100.
  for (const style of ['left: 0; width: 48px', 'left: 160px; width: 300px'])
    addElement(`bottom: 0; height: 10px; ${style}`)
  registered.push(overlays.registerMovable(text))
  expect(text.style.translate).toBe('0px -16px')
  text.style.width = '100px'
  overlays.update()
  // Moving 40 to the left would now be free, but staying costs 4 × 16 = 64 minus a bonus of 32 for
  // the last offset, so 32 wins.
  expect(text.style.translate).toBe('0px -16px')
})
