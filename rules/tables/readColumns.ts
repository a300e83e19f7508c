import { type Cells, findDecimalSeparators, numberIn } from '../numbers/decimals'
import dateIn, { type Order, orderIn } from '../time/dateIn'

export type Kind = 'number' | 'date' | 'text'

export interface Column {
  kind: Kind
  /** Whether day or month comes first in its dates, if they show it. */
  order?: Order
  /** Null for a cell that is empty or contains another kind of value. Dates are text, in the format of `dateIn`. */
  read(cell: string | undefined): string | number | null
}

/** The cells that aren't empty, and what kind they are supposed to be, if that is known. */
export interface ColumnInput extends Cells {
  kind?: Kind
  order?: Order
}

/**
 * Determines what the columns of a table contain. A column is numeric if all its cells are clearly numbers. Dates have
 * to be specified, and everything else is text. `cellSeparator` is the character between cells.
 */
export default function readColumns(columns: ColumnInput[], cellSeparator: string): Column[] {
  const decimalSeparators = findDecimalSeparators(
    columns.map((column) =>
      column.kind === 'number'
        ? { ...column, values: column.values.map(simplifyNumber).filter(isNumber) }
        : column,
    ),
    cellSeparator,
  )
  const defaultSeparator = decimalSeparators.find((decimalSeparator) => decimalSeparator) ?? '.'
  return columns.map(({ values, ...specified }, index): Column => {
    const decimalSeparator = decimalSeparators[index]
    const kind = specified.kind ?? (decimalSeparator ? 'number' : 'text')
    if (kind === 'text') return { kind, read: (cell) => cell || null }
    if (kind === 'date') {
      const order = specified.order ?? orderIn(values)
      return { kind, order, read: (cell) => (cell && dateIn(cell, order)) || null }
    }
    const read = (cell: string) => {
      const number = numberIn(cell, decimalSeparator ?? defaultSeparator)
      return Number.isNaN(number)
        ? numberIn(cell, (decimalSeparator ?? defaultSeparator) === '.' ? ',' : '.')
        : number
    }
    return {
      kind,
      read: (cell) => {
        const number = cell ? read(simplifyNumber(cell)) : Number.NaN
        return Number.isNaN(number) ? null : number
      },
    }
  })
}

/**
 * Removes what matters in codes, but not in a column of numbers: leading zeros, and spaces or apostrophes between the
 * thousands, as in French and Swiss tables.
 */
function simplifyNumber(cell: string): string {
  return cell
    .replace(/^[+-]?\d{1,3}([\p{Zs}'’]\d{3})+(?!\d)/u, (thousands) => thousands.replace(/[\p{Zs}'’]/gu, ''))
    .replace(/^(-?)\+?0+(?=\d)/, '$1')
    .replace(/^\+/, '')
}

function isNumber(cell: string): boolean {
  return !Number.isNaN(numberIn(cell, '.')) || !Number.isNaN(numberIn(cell, ','))
}
