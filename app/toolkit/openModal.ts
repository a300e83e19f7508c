import type Handle from './Handle'
import { handles, listen } from './Handle'
import './css/modal.css'

/** From below to above, whichever was opened first. Urgent is what others may wait for. */
const ranks = ['greeting', 'dialog', 'urgent'] as const
export type Rank = (typeof ranks)[number]

interface Opened {
  element: HTMLDialogElement
  rank: number
  /** Where the focus goes back to. */
  origin: Element | null
}

/** Those that are open, the topmost last. */
const dialogs: Opened[] = []

/** Where something has to stand to lie above the page and to be within reach, whatever dialog is open. */
export function frontOfPage(): HTMLElement {
  return dialogs.findLast(({ element }) => element.isConnected)?.element ?? document.body
}

/**
 * Opens a dialog that the whole page waits for. Escape and a phone's way back ask `leave` to let go of the handle; then
 * it is closed, and the focus back where it came from.
 */
export default function openModal(
  dialog: HTMLDialogElement,
  leave: () => void,
  rank: Rank = 'dialog',
): Handle {
  const own: Opened = { element: dialog, rank: ranks.indexOf(rank), origin: document.activeElement }
  dialog.classList.add('toolkit-modal')
  showUnder(
    dialogs.filter((other) => other.rank > own.rank),
    dialog,
  )
  dialogs.push(own)
  dialogs.sort((a, b) => a.rank - b.rank)
  bringNotices()
  return handles(
    listen(dialog, 'keydown', (event) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return
      event.preventDefault()
      event.stopPropagation()
      leave()
    }),
    listen(dialog, 'cancel', (event) => {
      // A file chooser tells of its end by the same name.
      if (event.target !== dialog) return
      event.preventDefault()
      leave()
    }),
    // Who asks twice is let go by the browser, whatever the owner says.
    listen(dialog, 'close', () => dialog.open || dialog.showModal()),
    {
      remove() {
        dialogs.splice(dialogs.indexOf(own), 1)
        // One that was opened from here outlasts it, and has its way back from before.
        for (const other of dialogs) if (dialog.contains(other.origin)) other.origin = own.origin
        bringNotices()
        dialog.close()
        const { activeElement, body } = document
        if (activeElement === body || dialog.contains(activeElement))
          (own.origin as HTMLElement | null)?.focus({ preventScroll: true })
      },
    },
  )
}

/** What a browser opens last lies above all. So the others are opened anew, and the focus finds back through each. */
function showUnder(others: typeof dialogs, dialog: HTMLDialogElement): void {
  const above = others.flatMap(({ element }) => (element.isConnected ? element : []))
  const { activeElement } = document
  for (const other of above.toReversed()) other.close()
  for (const one of [dialog, ...above]) one.showModal()
  if (above.length) (activeElement as HTMLElement | null)?.focus({ preventScroll: true })
}

/** What goes on meanwhile is told, and can be stopped, over the dialog too. */
function bringNotices(): void {
  for (const notices of document.querySelectorAll('.toolkit-notices')) frontOfPage().append(notices)
}
