/*
 * Reads values from table cells and puts them into check boxes. A disabled check box stands for
 * null in both directions, so null survives being set and read again.
 */
import { controlOf } from 'toolkit/Control'
import CheckBox from '../CheckBox'
import type { SimpleTableField } from './fields'

type Cell = HTMLTableCellElement

export function toText(value: unknown): string {
  return value == null ? '' : String(value)
}

export function getCheckBox(cell: Cell): CheckBox | undefined {
  const control = cell.firstElementChild && controlOf(cell.firstElementChild)
  return control instanceof CheckBox ? control : undefined
}

/** A value of null disables the check box. */
export function setCheckBox(box: CheckBox, value: unknown): void {
  box.setStatus(value !== null)
  box.setValue(value)
}

export function readCell(cell: Cell, field: SimpleTableField): unknown {
  // The first element is the displayed text. In an editable cell, the input after it may hold an
  // unfinished edit.
  if (field.type === 'text') return cell.firstElementChild!.textContent
  if (field.type === 'radio') return cell.querySelector('input')!.checked
  if (field.type === 'extension') return field.getValue?.(cell, field) ?? null
  const box = field.type === 'checkbox' ? getCheckBox(cell) : undefined
  // Columns of actions and empty ones end here too, with null.
  return box?.getStatus() ? box.getValue() : null
}
