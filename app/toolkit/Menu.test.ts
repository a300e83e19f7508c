import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Menu from './Menu'
import make from './make'
import openModal from './openModal'

const pressed = vi.fn()
const [opener, other] = [
  make('button', '', { textContent: 'More' }),
  make('button', '', { textContent: 'x' }),
]
let menu: Menu

const focused = () => document.activeElement?.textContent
const state = () => [menu.isOpen, menu.domNode.offsetHeight > 0, opener.ariaExpanded]
const open = [true, true, 'true']
const closed = [false, false, 'false']

beforeEach(() => {
  const panel = make('div')
  panel.style.cssText = 'position: absolute; inset: auto 0 0 200px; height: 30px; overflow: hidden'
  panel.append(opener, other)
  panel.addEventListener('keydown', pressed)
  document.body.replaceChildren(panel)
  menu = new Menu('Things')
  for (const textContent of ['One', 'Two', 'Three']) {
    const item = make('button', '', { role: 'menuitem', textContent, disabled: textContent === 'Two' })
    item.addEventListener('click', () => pressed(textContent, ...state(), focused()))
    menu.domNode.append(item)
  }
  opener.onclick = () => menu.toggle(opener)
})
afterEach(() => {
  menu.destroy()
  vi.clearAllMocks()
})

it('opens in full by mouse or keyboard, and closes before a command runs', async () => {
  await userEvent.click(opener)
  expect([...state(), focused()]).toEqual([...open, 'One'])
  const { bottom, left } = menu.domNode.getBoundingClientRect()
  // The panel is shorter than the menu, but doesn't cut it off.
  expect([bottom < innerHeight - 30, left]).toEqual([true, opener.getBoundingClientRect().left])
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect(pressed).toHaveBeenCalledExactlyOnceWith('Three', ...closed, 'More')
})

it('closes on Escape (without passing it on), on Tab, on its button, and on a click elsewhere', async () => {
  await userEvent.click(opener)
  await userEvent.keyboard('{Escape}')
  expect([...state(), focused()]).toEqual([...closed, 'More'])
  expect(pressed).not.toHaveBeenCalled()
  await userEvent.keyboard('{Enter}')
  expect(state()).toEqual(open)
  await userEvent.tab()
  expect([...state(), focused()]).toEqual([...closed, 'x'])
  for (const element of [opener, other]) {
    await userEvent.click(opener)
    expect(state()).toEqual(open)
    await userEvent.click(element)
    expect(state()).toEqual(closed)
  }
  expect(document.querySelector('[role="menu"]')).toBeNull()
})

it('stays open under a dialog, and closes with the back gesture of phones', async () => {
  await userEvent.click(opener)
  const [dialog, button] = [make('dialog'), make('button', '', { textContent: 'Yes' })]
  dialog.append(button)
  document.body.append(dialog)
  const opened = openModal(dialog, vi.fn())
  await userEvent.click(button)
  opened.remove()
  expect(state()).toEqual(open)
  // If nothing has the focus, the browser handles Escape like the back gesture.
  ;(document.activeElement as HTMLElement).blur()
  await userEvent.keyboard('{Escape}')
  expect(state()).toEqual(closed)
})
