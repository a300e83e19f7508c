/*
 * Builds an extension column whose three callbacks share one select per cell, which must stay the
 * cell's first element.
 */
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import type { SimpleTableField } from './fields'

/** A table column with a drop-down list in each row. The first option is the default. */
export default function createSelectColumn(
  column: Pick<SimpleTableField, 'name' | 'title' | 'width'>,
  options: Record<string, string>,
): SimpleTableField {
  const getSelect = (cell: HTMLElement) => cell.firstElementChild as HTMLSelectElement
  return {
    ...column,
    type: 'extension',
    create: (cell) => {
      const select = make('select', 'kesto-input', { ariaLabel: stripHTML(column.title) })
      // Keys that are whole numbers come first, in ascending order: with 10 and 2, the default is
      // 2.
      for (const [value, text] of Object.entries(options)) select.add(new Option(text, value))
      cell.append(select)
    },
    setValue: (cell, value) => {
      // An unknown value keeps the current selection.
      if (Object.hasOwn(options, String(value))) getSelect(cell).value = String(value)
    },
    getValue: (cell) => getSelect(cell).value,
  }
}
