/*
 * These tests send pointer and mouse events to real elements in a browser and check how the touch
 * controls answer. Each test gets a new 300 by 200 pixel element in the document, since scrolling
 * and focus need real layout. The controls are built on that element and destroyed at the end of
 * the test. The flick calculations are checked with plain numbers.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import _TouchBase, { type TouchGesture } from './_TouchBase'
import InfoView from './InfoView'
import NavigationBar from './NavigationBar'
import { clampToBounds, getFlickMotion } from './scrolling'

let node: HTMLElement
beforeEach(() => {
  node = document.createElement('div')
  node.style.cssText = 'width: 300px; height: 200px'
  document.body.append(node)
})
afterEach(() => node.remove())

/**
 * Each event has the same pointer ID, so a down, its moves and the up count as one finger.
 */
function touch(type: string, x: number, y = 50, target: Element = node) {
  const init = { clientX: x, clientY: y, isPrimary: true, bubbles: true, pointerId: 1 }
  target.dispatchEvent(new PointerEvent(`pointer${type}`, init))
}

function drag(fromX: number, toX: number, fromY = 50, toY = 50) {
  touch('down', fromX, fromY)
  touch('move', toX, toY)
  touch('up', toX, toY)
}

it('distinguishes swipes from taps, and suppresses the click that ends a drag', () => {
  const base = new _TouchBase(node)
  const link = document.createElement('a')
  link.href = '#elsewhere'
  node.append(link)
  const ends: TouchGesture[] = []
  let taps = 0
  let linkClicks = 0
  base.on('touch-end', (event) => ends.push(event))
  base.on('click', () => taps++)
  link.addEventListener('click', () => linkClicks++)
  const click = () => {
    // `dispatchEvent` returns false only if a cancelable event was canceled, which is how the test
    // sees a suppressed click.
    const event = new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 })
    return link.dispatchEvent(event)
  }
  // 25 pixels to the left count as a swipe, but the 15 pixels of the next drag don't, so its
  // direction is undefined.
  drag(200, 175)
  expect(click()).toBe(false)
  drag(200, 185)
  expect(ends.map(({ swipeDirection }) => swipeDirection)).toEqual(['left', undefined])
  expect(ends[0]).toMatchObject({ curX: -25, curY: 0 })
  expect([taps, linkClicks]).toEqual([0, 0])
  touch('down', 100)
  touch('up', 100)
  click()
  expect([taps, linkClicks]).toEqual([1, 1])
  expect(location.hash).toBe('#elsewhere')
  base.destroy()
})

it('selecting an icon unselects the others in its group', () => {
  const items = ['one', 'two'].map((name) => ({
    name,
    type: 'img' as const,
    toggleGroup: 'g',
    src: 'data:,',
  }))
  const bar = new NavigationBar({ items }, node)
  const log: string[] = []
  bar.on('select', ({ item }) => log.push(`+${item.name}`))
  bar.on('un-select', ({ item }) => log.push(`-${item.name}`))
  const [one, two] = node.querySelectorAll('img')
  // The second click on the same icon turns it off, so the log ends with "-two" and no new
  // selection.
  for (const icon of [one!, two!, two!]) icon.click()
  expect(log).toEqual(['+one', '-one', '+two', '-two'])
  bar.destroy()
  expect(node.isConnected).toBe(false)
})

it('content keeps moving after a flick, and returns if it was pulled beyond an end', () => {
  const heights = { view: 400, content: 5000 }
  // Offsets run from 400 - 5000 = -4600 at the end to 0 at the top. This flick moves the content
  // by 500, from -1900 to -1400. From -300 the same distance would lead to 200, so the target is
  // 0.
  expect(getFlickMotion(-1900, 100, 100, heights)).toEqual({ target: -1400, duration: 1000 })
  expect(getFlickMotion(-300, 100, 100, heights)).toMatchObject({ target: 0 })
  expect(getFlickMotion(-4500, -100, 100, heights)).toMatchObject({ target: -4600 })
  expect(getFlickMotion(-300, 100, 300, heights)).toBeNull()
  expect(getFlickMotion(-300, 100, 100, { view: 400, content: 100 })).toEqual({ target: 0, duration: 300 })
  expect(clampToBounds(40, heights)).toEqual({ target: 0, duration: 500 })
  expect(clampToBounds(-4700, heights)).toEqual({ target: -4600, duration: 500 })
})

it('scrolls with the finger, and reports swipes to the side', async () => {
  const text = '<p style="height: 900px">long</p><a href="#end">end</a>'
  const view = new InfoView({ items: [{ type: 'div', text }] }, node)
  view.enableTouchScroll()
  let swipes = 0
  view.on('swipe-left', () => swipes++)
  touch('down', 100, 150)
  touch('move', 102, 100)
  expect(view.contentOffsetY).toBe(-50)
  touch('cancel', 102, 100)
  drag(200, 100)
  expect(swipes).toBe(1)
  // After the browser scrolls to an element by itself, the user can scroll away again.
  node.querySelector('a')!.focus()
  // The browser reports its own scrolling later, so the test polls until the view has moved it
  // from `scrollTop` into its own offset.
  await expect.poll(() => [node.scrollTop, view.contentOffsetY < -600]).toEqual([0, true])
  view.animateTo(-300)
  expect(view.contentOffsetY).toBe(0)
  view.destroy()
})
