export type Count = number | 'auto'

export interface Counts {
  /** False for as many as it takes. */
  rows: number | false
  columns: number
}

const groupedColumns = 3

/**
 * How many rows and columns a picker has for so many items in each of its groups. Where both are left to it, the
 * columns come from its width.
 */
export default function countRows(
  { rows, columns }: { rows: Count; columns: Count },
  groups: number[],
  isGrouped: boolean,
  fitting: number,
): Counts {
  const all = groups.reduce((sum, count) => sum + count, 0)
  if (rows !== 'auto' && columns !== 'auto') return { rows, columns }
  if (rows !== 'auto')
    return { rows, columns: isGrouped ? groupedColumns : Math.max(1, Math.ceil(all / rows)) }
  if (columns === 'auto') return { rows: false, columns: fitting }
  const rowsOf = (count: number) => Math.ceil(count / columns)
  return {
    columns,
    rows: isGrouped ? groups.reduce((sum, count) => sum + 1 + rowsOf(count), 0) : rowsOf(all),
  }
}
