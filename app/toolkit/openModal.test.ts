import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import make from './make'
import openModal, { getOverlayContainer } from './openModal'

it('asks its owner before closing, however the user closes it, and returns the focus', async () => {
  const [opener, onPageKeydown, field] = [make('button'), vi.fn(), make('input', '', { type: 'file' })]
  const dialog = make('dialog')
  dialog.append(field)
  const page = make('main')
  page.append(opener, dialog)
  page.addEventListener('keydown', onPageKeydown)
  document.body.replaceChildren(page)
  opener.focus()
  let isAllowed = false
  const requestClose = vi.fn(() => isAllowed && opened.remove())
  const opened = openModal(dialog, requestClose)
  expect([getOverlayContainer(), dialog.contains(document.activeElement)]).toEqual([dialog, true])

  await userEvent.keyboard('{Escape}')
  // Simulates a phone's back gesture, which closes the dialog at the second attempt, and a canceled file chooser.
  dialog.dispatchEvent(new Event('cancel', { cancelable: true }))
  dialog.close()
  field.dispatchEvent(new Event('cancel', { bubbles: true }))
  await expect.poll(() => dialog.matches(':modal')).toBe(true)
  expect([requestClose.mock.calls.length, onPageKeydown.mock.calls.length]).toEqual([2, 0])

  isAllowed = true
  await userEvent.keyboard('{Escape}')
  expect([dialog.open, document.activeElement, getOverlayContainer()]).toEqual([false, opener, document.body])
})

it('shows urgent dialogs above others, and greetings below them, in whatever order they open', () => {
  const ranks = ['urgent', 'dialog', 'greeting'] as const
  const opened = ranks.map((rank) => {
    const dialog = document.body.appendChild(make('dialog', rank))
    return openModal(dialog, vi.fn(), rank)
  })
  for (const [index, rank] of ranks.entries()) {
    const top = document.elementFromPoint(innerWidth / 2, innerHeight / 2)
    expect([getOverlayContainer().className, top?.className]).toEqual(Array(2).fill(`${rank} toolkit-modal`))
    opened[index]!.remove()
  }
  expect(getOverlayContainer()).toBe(document.body)
})

it('returns the focus to the opener, even if a dialog in between was closed first', () => {
  const [opener, first, second] = [make('button'), make('dialog'), make('dialog')]
  first.append(make('button'))
  document.body.replaceChildren(opener, first, second)
  opener.focus()
  const below = openModal(first, () => {})
  const above = openModal(second, () => {})
  below.remove()
  first.remove()
  above.remove()
  expect(document.activeElement).toBe(opener)
})
