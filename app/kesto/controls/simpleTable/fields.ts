import type CheckBox from '../CheckBox'

export type Action = 'up' | 'down' | 'edit' | 'delete'

/** One column of the editable table. */
export interface SimpleTableField {
  /** The key of the column's values in row data, and a style class of its cells. */
  name: string
  /** Markup; it is sanitised. */
  title?: string
  type: 'text' | 'radio' | 'checkbox' | 'actions' | 'empty' | 'extension'
  /** Pixels or any style width; without it the column shares the room that is left. */
  width?: number | string
  class?: string
  /** The column isn't seen, its values live on. */
  hidden?: boolean
  /** Text: the user may change it in place. */
  editable?: boolean
  /** Text: no two rows have the same. */
  unique?: boolean
  /** "row": the radio buttons of a row exclude each other; else those of the column. */
  radio?: 'row' | string
  /** Check box: told 200 ms after a cell's box has changed. */
  onChange?: (row: HTMLTableRowElement, checkBox: CheckBox) => void
  actions?: Action[]
  /** Extension: fills the cell, and sets and reads its value. */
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
