import type CheckBox from '../CheckBox'

export type Action = 'up' | 'down' | 'edit' | 'delete'

/** A column of a `SimpleTable`. */
export interface SimpleTableField {
  /** The key of the column's values in row data, and a CSS class of its cells. */
  name: string
  /** HTML; it is sanitized. */
  title?: string
  type: 'text' | 'radio' | 'checkbox' | 'actions' | 'empty' | 'extension'
  /** Pixels or any CSS width. Without it, the column shares the remaining space. */
  width?: number | string
  class?: string
  /** The column is invisible, but keeps its values. */
  hidden?: boolean
  /** For text: whether the user can edit it in place. */
  editable?: boolean
  /** For text: whether every row must have a different one. */
  unique?: boolean
  /** For radio buttons: "row" allows one selected button in each row. By default, there is one in each column. */
  radio?: 'row' | string
  /** For check boxes: called 200 ms after one in the column has changed. */
  onChange?: (row: HTMLTableRowElement, checkBox: CheckBox) => void
  actions?: Action[]
  /** For extensions: these fill the cell, and set and read its value. */
  create?: (cell: HTMLTableCellElement) => void
  setValue?: (cell: HTMLTableCellElement, value: unknown) => void
  getValue?: (cell: HTMLTableCellElement, field: SimpleTableField) => unknown
}

export type RowData = Record<string, unknown>

export interface SimpleTableRowResult {
  success: boolean
  tr: HTMLTableRowElement | null
  errorCode: string | null
  errorMessage: string | null
  /** The columns whose texts another row already has. */
  repeatFields: SimpleTableField[] | null
}
