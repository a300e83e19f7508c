import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'

/** Ctrl or Command with z and y, but for where somebody types: fields have an undo of their own. */
export default function undoKeys(undo: () => void, redo: () => void): Handle {
  return listen(document, 'keydown', (event) => {
    const { ctrlKey, metaKey, key, target } = event
    const isTyped = target instanceof Element && target.closest('input, textarea, select, [contenteditable]')
    const act = key === 'z' ? undo : key === 'y' ? redo : null
    if (!act || isTyped || !(ctrlKey || metaKey)) return
    event.preventDefault()
    act()
  })
}
