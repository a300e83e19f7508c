import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'

/**
 * Lets the user edit texts in a table after a double click, Enter, or F2. Leaving the field passes the new text to
 * `onText`. Escape keeps the old one.
 */
export default function editInPlace(
  table: HTMLElement,
  onText: (cell: HTMLTableCellElement, text: string) => void,
): Handle {
  return handles(
    listen(table, 'dblclick', (event) => {
      const textNode = (event.target as Element).closest<HTMLElement>('.editable-div')
      if (textNode) startEditing(textNode)
    }),
    listen(table, 'keydown', (event) => {
      const target = event.target as HTMLElement
      if (target.matches('.editable-input')) handleFieldKey(event, target as HTMLInputElement)
      else if (target.matches('.editable-div') && ['Enter', 'F2'].includes(event.key)) {
        event.preventDefault()
        startEditing(target)
      }
    }),
    listen(table, 'focusout', (event) => {
      const input = event.target as HTMLInputElement
      if (!input.matches('.editable-input') || input.hidden) return
      input.hidden = true
      ;(input.previousElementSibling as HTMLElement).hidden = false
      const text = input.value.trim()
      if (text) onText(input.parentElement as HTMLTableCellElement, text)
    }),
  )
}

function startEditing(textNode: HTMLElement): void {
  const input = textNode.nextElementSibling as HTMLInputElement
  input.value = textNode.textContent!
  textNode.hidden = true
  input.hidden = false
  input.focus()
  input.select()
}

function handleFieldKey(event: KeyboardEvent, input: HTMLInputElement): void {
  if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
  // Don't let these keys confirm or close the surrounding dialog.
  event.preventDefault()
  event.stopPropagation()
  if (event.key === 'Escape') input.value = ''
  input.blur()
  ;(input.previousElementSibling as HTMLElement).focus()
}
