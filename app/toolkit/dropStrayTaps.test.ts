import { afterEach, expect, it } from 'vitest'
import { cdp } from 'vitest/browser'
import dropStrayTaps from './dropStrayTaps'

interface DebuggerSession {
  send(method: string, parameters: object): Promise<unknown>
}

dropStrayTaps()
afterEach(() => document.body.replaceChildren())

/** Sends a real touch, because browsers create clicks only from those. */
async function tap(x: number, y: number): Promise<void> {
  const frame = window.frameElement!.getBoundingClientRect()
  const scale = frame.width / innerWidth
  const touchPoints = [{ x: frame.x + x * scale, y: frame.y + y * scale }]
  const session = cdp() as DebuggerSession
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
}

const box = 'position: absolute; inset: 0 auto auto 0; width: 200px; height: 200px'
const addHTML = (html: string) => document.body.insertAdjacentHTML('beforeend', html)
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!

it.each([
  ['nothing changes', () => {}, 'INPUT SPAN'],
  ['a window opens over the element', () => addHTML(`<button style="${box}">Delete</button>`), ''],
  ['a notice above the element disappears', () => find('label').remove(), ''],
  [
    'the page redraws the element',
    () => find('span').replaceWith(find('span').cloneNode(true)),
    'INPUT SPAN',
  ],
])('a tap only clicks what was there when the finger touched the screen: %s', async (_, change, clicked) => {
  addHTML(`<button style="${box}">Below</button>`)
  addHTML(
    `<label style="${box}; background: white"><input type="checkbox"><span style="${box}">Above</span></label>`,
  )
  const clicks: string[] = []
  const controller = new AbortController()
  const options = { signal: controller.signal }
  addEventListener('pointerup', change, options)
  addEventListener('click', ({ target }) => clicks.push((target as Element).tagName), options)
  await tap(50, 50)
  await new Promise((resolve) => setTimeout(resolve, 200))
  controller.abort()
  expect(clicks.sort().join(' ')).toBe(clicked)
})
