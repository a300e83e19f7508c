import { type Cells, decimalSigns, numberIn } from '../numbers/decimals'
import dateIn, { areDates, orderIn } from '../time/dateIn'

export type Kind = 'number' | 'date' | 'text'

export interface Column {
  kind: Kind
  /** Nothing for a cell that is empty, or is none of the kind. Dates are texts, as `dateIn` gives them. */
  read(cell: string | undefined): string | number | null
}

/** The cells that hold anything, and what they are meant to be, if somebody has said it. */
export interface Given extends Cells {
  kind?: Kind
}

/**
 * What the columns of a table hold, whose cells `separator` parts: numbers or dates where all cells are such and can't
 * be taken for anything else, and texts otherwise.
 */
export default function readColumns(columns: Given[], separator: string): Column[] {
  const signs = decimalSigns(
    columns.map((column) =>
      column.kind === 'number' ? { ...column, values: column.values.map(plain).filter(isNumber) } : column,
    ),
    separator,
  )
  const usual = signs.find((sign) => sign) ?? '.'
  return columns.map(({ values, kind: given }, index): Column => {
    const sign = signs[index]
    const kind = given ?? (sign ? 'number' : areDates(values) ? 'date' : 'text')
    if (kind === 'text') return { kind, read: (cell) => cell || null }
    if (kind === 'date') {
      const order = orderIn(values)
      return { kind, read: (cell) => (cell && dateIn(cell, order)) || null }
    }
    const read = (cell: string) => {
      const number = numberIn(cell, sign ?? usual)
      return Number.isNaN(number) ? numberIn(cell, (sign ?? usual) === '.' ? ',' : '.') : number
    }
    return {
      kind,
      read: (cell) => {
        const number = cell ? read(plain(cell)) : Number.NaN
        return Number.isNaN(number) ? null : number
      },
    }
  })
}

/** Where only numbers stand, noughts in front are no part of a name. */
function plain(cell: string): string {
  return cell.replace(/^(-?)\+?0+(?=\d)/, '$1').replace(/^\+/, '')
}

function isNumber(cell: string): boolean {
  return !Number.isNaN(numberIn(cell, '.')) || !Number.isNaN(numberIn(cell, ','))
}
