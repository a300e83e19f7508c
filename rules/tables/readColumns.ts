import { type Cells, decimalSigns, numberIn } from '../numbers/decimals'
import dateIn, { type Order, orderIn } from '../time/dateIn'

export type Kind = 'number' | 'date' | 'text'

export interface Column {
  kind: Kind
  /** Of its dates, as far as they show it. */
  order?: Order
  /** Nothing for a cell that is empty, or is none of the kind. Dates are texts, as `dateIn` gives them. */
  read(cell: string | undefined): string | number | null
}

/** The cells that hold anything, and what they are meant to be, if that is known. */
export interface Given extends Cells {
  kind?: Kind
  order?: Order
}

/**
 * What the columns of a table hold, whose cells `separator` parts: numbers where all cells are such and can't be taken
 * for anything else, dates where that is known, and texts otherwise.
 */
export default function readColumns(columns: Given[], separator: string): Column[] {
  const signs = decimalSigns(
    columns.map((column) =>
      column.kind === 'number' ? { ...column, values: column.values.map(plain).filter(isNumber) } : column,
    ),
    separator,
  )
  const usual = signs.find((sign) => sign) ?? '.'
  return columns.map(({ values, ...known }, index): Column => {
    const sign = signs[index]
    const kind = known.kind ?? (sign ? 'number' : 'text')
    if (kind === 'text') return { kind, read: (cell) => cell || null }
    if (kind === 'date') {
      const order = known.order ?? orderIn(values)
      return { kind, order, read: (cell) => (cell && dateIn(cell, order)) || null }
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
