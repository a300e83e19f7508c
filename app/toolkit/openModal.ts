import type Handle from './Handle'
import { handles, listen } from './Handle'
import './css/modal.css'

interface Opened {
  dialog: HTMLDialogElement
  /** Where the focus goes back to. */
  origin: Element | null
}

/** Those that are open, the topmost last. */
const all: Opened[] = []

/** Where something has to stand to lie above the page and to be within reach, whatever dialog is open. */
export function frontOfPage(): HTMLElement {
  return all.findLast(({ dialog }) => dialog.isConnected)?.dialog ?? document.body
}

/**
 * Opens a dialog that the whole page waits for. Escape and a phone's way back ask `leave` to let go of the handle; then
 * it is closed, and the focus back where it came from.
 */
export default function openModal(dialog: HTMLDialogElement, leave: () => void): Handle {
  const opened: Opened = { dialog, origin: document.activeElement }
  dialog.classList.add('toolkit-modal')
  dialog.showModal()
  all.push(opened)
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
    listen(dialog, 'close', () => dialog.showModal()),
    {
      remove() {
        all.splice(all.indexOf(opened), 1)
        // One that was opened from here outlasts it, and has its way back from before.
        for (const other of all) if (dialog.contains(other.origin)) other.origin = opened.origin
        bringNotices()
        dialog.close()
        const { activeElement, body } = document
        if (activeElement === body || dialog.contains(activeElement))
          (opened.origin as HTMLElement | null)?.focus({ preventScroll: true })
      },
    },
  )
}

/** What goes on meanwhile is told, and can be stopped, over the dialog too. */
function bringNotices(): void {
  for (const notices of document.querySelectorAll('.toolkit-notices')) frontOfPage().append(notices)
}
