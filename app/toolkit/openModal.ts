import type Handle from './Handle'
import { handles, listen } from './Handle'
import './css/modal.css'

/** From bottom to top, in whatever order they open. Other dialogs may be waiting for an urgent one. */
const ranks = ['greeting', 'dialog', 'urgent'] as const
export type Rank = (typeof ranks)[number]

interface OpenDialog {
  element: HTMLDialogElement
  rank: number
  /** The element that gets the focus back. */
  origin: Element | null
}

/** The open dialogs, with the topmost one last. */
const dialogs: OpenDialog[] = []

/** The parent for elements that have to be above the page and usable, even while a dialog is open. */
export function getOverlayContainer(): HTMLElement {
  return dialogs.findLast(({ element }) => element.isConnected)?.element ?? document.body
}

/**
 * Opens a modal dialog. Escape and the back gesture of phones call `requestClose`, which removes the handle if the
 * dialog may close. The focus then returns to where it was.
 */
export default function openModal(
  dialog: HTMLDialogElement,
  requestClose: () => void,
  rank: Rank = 'dialog',
): Handle {
  const entry: OpenDialog = { element: dialog, rank: ranks.indexOf(rank), origin: document.activeElement }
  dialog.classList.add('toolkit-modal')
  showBelow(
    dialogs.filter((other) => other.rank > entry.rank),
    dialog,
  )
  dialogs.push(entry)
  dialogs.sort((a, b) => a.rank - b.rank)
  moveNoticesToFront()
  return handles(
    listen(dialog, 'keydown', (event) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return
      event.preventDefault()
      event.stopPropagation()
      requestClose()
    }),
    listen(dialog, 'cancel', (event) => {
      // File inputs in the dialog also fire "cancel".
      if (event.target !== dialog) return
      event.preventDefault()
      requestClose()
    }),
    // Browsers close a dialog at the second attempt, even if its owner doesn't allow it. So open it again.
    listen(dialog, 'close', () => dialog.open || dialog.showModal()),
    {
      remove() {
        dialogs.splice(dialogs.indexOf(entry), 1)
        // A dialog that was opened from this one may stay open. It will return the focus to where this one came from.
        for (const other of dialogs) if (dialog.contains(other.origin)) other.origin = entry.origin
        moveNoticesToFront()
        dialog.close()
        const { activeElement, body } = document
        if (activeElement === body || dialog.contains(activeElement))
          (entry.origin as HTMLElement | null)?.focus({ preventScroll: true })
      },
    },
  )
}

/**
 * Browsers show the last opened dialog on top. So this reopens the others after the new one, and restores the focus.
 */
function showBelow(others: typeof dialogs, dialog: HTMLDialogElement): void {
  const above = others.flatMap(({ element }) => (element.isConnected ? element : []))
  const { activeElement } = document
  for (const other of above.toReversed()) other.close()
  for (const element of [dialog, ...above]) element.showModal()
  if (above.length) (activeElement as HTMLElement | null)?.focus({ preventScroll: true })
}

/** Moves notices to the front, so that users can see and stop what is running while a dialog is open. */
function moveNoticesToFront(): void {
  for (const notices of document.querySelectorAll('.toolkit-notices')) getOverlayContainer().append(notices)
}
