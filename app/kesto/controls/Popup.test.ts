import Control from 'toolkit/Control'
import { sanitizeHTML } from 'toolkit/html'
import make from 'toolkit/make'
import { getOverlayContainer } from 'toolkit/openModal'
import type { Markup } from 'toolkit/template'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import ExportProgress from '../export/ExportProgress'
import freshPage from '../testPage'
import Message from './Message'
import Popup from './Popup'
import TooltipDialog from './TooltipDialog'

let layout: HTMLElement

beforeEach(() => {
  layout = freshPage()
})

test.each([
  ['as high as the page allows', {}, { left: 0, top: 20, height: 660 }],
  ['with a fixed height', { height: 380, width: 600 }, { left: 200, top: 160, height: 380 }],
])('a dialog %s is centered', (_, options, expected) => {
  const { domNode } = new Popup(options)
  const { offsetLeft: left, offsetTop: top, offsetHeight: height } = domNode
  expect({ left, top, height }).toEqual(expected)
})

test('on a phone, all buttons of a dialog that is too wide or too high stay visible', async () => {
  freshPage({ width: 390, height: 500 })
  const content = sanitizeHTML('<p>Text</p>'.repeat(60))
  for (const options of [{ autoHeight: true }, { height: 800 }, { height: 300 }, {}]) {
    const popup = new Popup({ ...options, title: 'Title', content, buttons: [{ label: 'OK' }] })
    await new Promise((resolve) => setTimeout(resolve, 60))
    const box = popup.enabledButtons[0]!.getBoundingClientRect()
    expect(box.right).toBeLessThanOrEqual(390)
    expect(box.bottom).toBeLessThanOrEqual(500)
    const { left, width, height } = popup.domNode.getBoundingClientRect()
    // On a narrower page, the content needs more height.
    expect([left, width, height > 400]).toEqual([0, 390, true])
    popup.close()
  }
})

test('a dialog with `getSize` follows the size of the page', () => {
  const { domNode } = new Popup({
    getSize: ({ clientWidth, clientHeight }) => ({ width: clientWidth - 40, maxHeight: clientHeight - 40 }),
  })
  const size = () => [domNode.offsetWidth, domNode.offsetHeight]
  expect(size()).toEqual([960, 660])
  Object.assign(layout.style, { width: '390px', height: '780px' })
  dispatchEvent(new Event('resize'))
  expect(size()).toEqual([350, 740])
})

test("each dialog opens above earlier ones, even in another container, and an export's progress stays above them all", async () => {
  const onCancel = vi.fn()
  const progress = new ExportProgress({ fileName: 'towns.csv', onCancel })
  progress.show()
  const isOnTop = (node: Element) => {
    const { left, top, width, height } = node.getBoundingClientRect()
    return node.contains(document.elementFromPoint(left + width / 2, top + height / 2))
  }
  const first = new Popup({ container: document.body, width: 300, height: 300 })
  const message = new Message({ text: 'x' })
  expect([first, message].map(({ domNode }) => isOnTop(domNode))).toEqual([false, true])
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(onCancel).toHaveBeenCalledOnce()
  message.close()
  expect([isOnTop(first.domNode), isOnTop(progress.domNode)]).toEqual([true, true])
  first.close()
  expect(progress.domNode.isConnected).toBe(true)
  progress.destroy()
})

test('a message stays above dialogs that open later, and closing each one moves the focus to the next', async () => {
  const opener = layout.appendChild(make('button'))
  opener.focus()
  const message = new Message({ text: 'x' })
  const later = new Popup({ title: 'Later', buttons: [{ label: 'Cancel' }] })
  const [ok] = message.enabledButtons
  expect([getOverlayContainer(), document.activeElement]).toEqual([message.overlayNode, ok])
  await userEvent.click(ok!)
  expect([message.destroyed, getOverlayContainer()]).toEqual([true, later.overlayNode])
  expect(later.domNode.contains(document.activeElement)).toBe(true)
  await userEvent.keyboard('{Escape}')
  expect([later.destroyed, document.activeElement]).toEqual([true, opener])
})

test("the owner can keep a dialog open, and closing it doesn't destroy its content", async () => {
  const content = Object.assign(new Control(), { popup: undefined as Popup | undefined })
  let isAllowed = false
  const popup = new Popup({ content, onClose: () => isAllowed, buttons: [{ label: 'OK' }] })
  expect(content.popup).toBe(popup)
  popup.enabledButtons[0]!.click()
  expect(popup.domNode.isConnected).toBe(true)
  isAllowed = true
  popup.enabledButtons[0]!.click()
  expect([popup.domNode.isConnected, popup.overlayNode.isConnected]).toEqual([false, false])
  expect([content.destroyed, content.domNode.isConnected]).toEqual([false, false])
  await vi.waitFor(() => expect(layout.children).toHaveLength(0))
})

test('buttons appear in the given order, and can be enabled and disabled', () => {
  const onClick = vi.fn()
  const popup = new Popup({
    buttons: [
      { label: 'OK', onClick },
      { label: 'Cancel', onClick, disable: true },
    ],
  })
  const inPage = [...popup.buttonContainer.children].map((node) => node.textContent)
  expect(inPage).toEqual(['Cancel', 'Cancel', 'OK', 'OK'])
  const left = (node: Element) => node.getBoundingClientRect().left
  const visibleLabels = () =>
    [...popup.buttonContainer.children]
      .filter((node) => (node as HTMLElement).offsetParent)
      .sort((a, b) => left(a) - left(b))
      .map((node) => `${node.textContent}${node.matches(':disabled') ? ' off' : ''}`)
  expect(visibleLabels()).toEqual(['OK', 'Cancel off'])
  popup.disabledButtons[1]!.click()
  expect(onClick).not.toHaveBeenCalled()
  popup.enableButton()
  popup.disableButton(0)
  expect(visibleLabels()).toEqual(['OK off', 'Cancel'])
  popup.addButton({ label: 'Help' })
  popup.disableButton(0)
  expect(visibleLabels()).toEqual(['Help off', 'OK off', 'Cancel'])
})

test("HTML from a configuration is shown, but its scripts don't run", () => {
  const bad = '<b>Roads</b><img src=x onerror="window.hacked = true">' as Markup
  const { domNode } = new Popup({ titleLabel: bad, content: bad, buttons: [{ label: bad }] })
  expect(domNode.querySelectorAll('b')).toHaveLength(4)
  expect(domNode.querySelector('[onerror]')).toBeNull()
})

test('text appears exactly as it was written, even if it looks like HTML', () => {
  for (const text of ['Parks & <a href="/">roads</a>', '&lt;b&gt;Parks&lt;/b&gt;', '&amp;lt;b&amp;gt;']) {
    const { domNode, titleNode, contentContainerNode } = new Message({ title: text, text })
    expect([titleNode!.textContent, contentContainerNode.textContent]).toEqual([text, text])
    expect(domNode.querySelector('a, b')).toBeNull()
  }
})

test('a message shows its text, and closes with its button or Enter', async () => {
  const opener = document.createElement('button')
  layout.append(opener)
  opener.focus()
  const message = new Message({ text: 'First line\nSecond line' })
  expect(message.titleNode).toBeUndefined()
  expect(message.domNode.offsetWidth).toBe(350)
  expect(message.contentContainerNode.textContent).toBe('First line\nSecond line')
  await userEvent.keyboard('{Enter}')
  expect(message.destroyed).toBe(true)
  expect(document.activeElement).toBe(opener)
})

test('Tab stays in the dialog and Escape closes it', async () => {
  const outside = document.createElement('button')
  layout.append(outside)
  const popup = new Popup({ title: 'Title', buttons: [{ label: 'OK' }, { label: 'Cancel' }] })
  const focusedTexts: (string | null)[] = []
  for (let i = 0; i < 4; i++) {
    await userEvent.tab()
    focusedTexts.push(document.activeElement!.textContent)
  }
  expect(focusedTexts).toEqual(['', 'OK', 'Cancel', ''])
  await userEvent.keyboard('{Escape}')
  expect(popup.destroyed).toBe(true)
})

test('a tooltip dialog stays open while the user reads a message above it', async () => {
  const opener = layout.appendChild(make('button'))
  const tooltipDialog = new TooltipDialog({ content: make('button') })
  tooltipDialog.open(opener)
  const message = new Message({ text: 'x' })
  await userEvent.click(message.enabledButtons[0]!)
  expect([message.destroyed, tooltipDialog.isOpen]).toEqual([true, true])
  await userEvent.click(document.body)
  expect(tooltipDialog.isOpen).toBe(false)
})

test('Tab stays in a tooltip dialog that was opened from a dialog', async () => {
  const opener = make('button')
  const popup = new Popup({ content: opener, buttons: [{ label: 'OK' }] })
  const content = make('button')
  const tooltipDialog = new TooltipDialog({ content })
  tooltipDialog.open(opener)
  for (const _ of [1, 2]) {
    await userEvent.keyboard('{Tab}')
    expect(document.activeElement).toBe(content)
  }
  tooltipDialog.destroy()
  popup.close()
})

test('part of a dialog stays on the page when it is dragged out', () => {
  const popup = new Popup({ title: 'Title', width: 640, height: 300 })
  const pointer = (type: string, clientX: number, clientY: number) =>
    new PointerEvent(type, { clientX, clientY, pointerId: 1, isPrimary: true, bubbles: true })
  const { left, top } = popup.titleNode!.getBoundingClientRect()
  popup.titleNode!.setPointerCapture = () => {}
  popup.titleNode!.dispatchEvent(pointer('pointerdown', left + 10, top + 10))
  window.dispatchEvent(pointer('pointermove', left - 2000, top - 2000))
  expect(popup.domNode.style.opacity).toBe('0.9')
  window.dispatchEvent(pointer('pointerup', left - 2000, top - 2000))
  const box = popup.domNode.getBoundingClientRect()
  expect([box.right, box.top]).toEqual([100, 0])
  expect(popup.domNode.style.opacity).toBe('1')
})
