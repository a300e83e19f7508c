import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import letterOf from 'toolkit/letterOf'

/**
 * Listens for Ctrl+Z and Ctrl+Y, or Command on a Mac, except in text boxes, which have their own undo. Lists have none,
 * but only those in the editor's form belong to its history.
 */
export default function listenForUndoKeys(
  getForm: () => Element,
  undo: () => void,
  redo: () => void,
): Handle {
  return listen(document, 'keydown', (event) => {
    const { ctrlKey, metaKey, target } = event
    const isInField =
      target instanceof Element &&
      (target.closest('input, textarea, [contenteditable]') ||
        (target.closest('select') && !getForm().contains(target)))
    const letter = (ctrlKey || metaKey) && letterOf(event)
    const action = letter === 'z' ? undo : letter === 'y' ? redo : null
    if (!action || isInField) return
    event.preventDefault()
    action()
  })
}
