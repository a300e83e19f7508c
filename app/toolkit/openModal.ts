import type Handle from './Handle'
import { handles, listen } from './Handle'
import './css/modal.css'

/** Those that are open, the topmost last. */
const dialogs: HTMLDialogElement[] = []

/** Where something has to stand to lie above the page and to be within reach, whatever dialog is open. */
export function frontOfPage(): HTMLElement {
  return dialogs.findLast(({ isConnected }) => isConnected) ?? document.body
}

/**
 * Opens a dialog that the whole page waits for. Escape and a phone's way back ask `leave` to let go of the handle; then
 * it is closed, and the focus back where it came from.
 */
export default function openModal(dialog: HTMLDialogElement, leave: () => void): Handle {
  dialog.classList.add('toolkit-modal')
  dialog.showModal()
  dialogs.push(dialog)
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
        dialogs.splice(dialogs.indexOf(dialog), 1)
        bringNotices()
        dialog.close()
      },
    },
  )
}

/** What goes on meanwhile is told, and can be stopped, over the dialog too. */
function bringNotices(): void {
  for (const notices of document.querySelectorAll('.toolkit-notices')) frontOfPage().append(notices)
}
