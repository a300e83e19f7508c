import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import letterOf from 'toolkit/letterOf'

/** Ctrl or Command with z and y, but for where somebody types: fields have an undo of their own. */
export default function undoKeys(undo: () => void, redo: () => void): Handle {
  return listen(document, 'keydown', (event) => {
    const { ctrlKey, metaKey, target } = event
    const isTyped = target instanceof Element && target.closest('input, textarea, select, [contenteditable]')
    const letter = (ctrlKey || metaKey) && letterOf(event)
    const act = letter === 'z' ? undo : letter === 'y' ? redo : null
    if (!act || isTyped) return
    event.preventDefault()
    act()
  })
}
