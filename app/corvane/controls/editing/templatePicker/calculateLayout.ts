export type Count = number | 'auto'

export interface Layout {
  /** False for as many rows as needed. */
  rows: number | false
  columns: number
}

const groupedColumns = 3

/** The rows and columns for the number of items in each group. If both are "auto", the width determines the columns. */
export default function calculateLayout(
  { rows, columns }: { rows: Count; columns: Count },
  groupSizes: number[],
  isGrouped: boolean,
  autoColumns: number,
): Layout {
  const total = groupSizes.reduce((sum, count) => sum + count, 0)
  if (rows !== 'auto' && columns !== 'auto') return { rows, columns }
  if (rows !== 'auto')
    return { rows, columns: isGrouped ? groupedColumns : Math.max(1, Math.ceil(total / rows)) }
  if (columns === 'auto') return { rows: false, columns: autoColumns }
  const rowsOf = (count: number) => Math.ceil(count / columns)
  return {
    columns,
    rows: isGrouped ? groupSizes.reduce((sum, count) => sum + 1 + rowsOf(count), 0) : rowsOf(total),
  }
}
