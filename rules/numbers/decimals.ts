export type DecimalSeparator = '.' | ','

/** An integer. With a leading zero, as in house numbers and codes, it counts as text. */
const integer = /^-?(0|[1-9]\d{0,14})(e[+-]?\d{1,2})?$/i
const patterns = {
  '.': /^-?(?=\.?\d)(0|[1-9]\d{0,14}|[1-9]\d{0,2}(,\d{3})+)?(\.\d+)?(e[+-]?\d{1,2})?$/i,
  ',': /^-?(?=,?\d)(0|[1-9]\d{0,14}|[1-9]\d{0,2}(\.\d{3})+)?(,\d+)?(e[+-]?\d{1,2})?$/i,
}
const decimalSeparators: DecimalSeparator[] = ['.', ',']

/** The number in a cell, read with this decimal separator. The other character can separate thousands. */
export function numberIn(cell: string, separator: DecimalSeparator): number {
  if (integer.test(cell)) return Number(cell)
  if (!patterns[separator].test(cell)) return Number.NaN
  return Number(separator === '.' ? cell.replaceAll(',', '') : cell.replaceAll('.', '').replace(',', '.'))
}

export interface Cells {
  values: string[]
  /** The largest number that makes sense, such as 90 degrees. */
  maxValue?: number
}

/**
 * The decimal separator of each column that contains only numbers. "1.137" can be a little more than one, or more than
 * a thousand. The separator found in other columns decides, and if there is none, the column isn't numeric.
 */
export function findDecimalSeparators(
  columns: Cells[],
  cellSeparator: string,
): (DecimalSeparator | undefined)[] {
  const possible = columns.map(getPossibleSeparators)
  const clearSeparators = new Set(
    possible.flatMap((separators) => (separators.length === 1 ? separators : [])),
  )
  const [common] = clearSeparators.size === 1 ? clearSeparators : []
  return possible.map((separators, index) => {
    if (separators.length < 2) return separators[0]
    const has = (character: string) => columns[index]!.values.some((value) => value.includes(character))
    // If commas separate the columns, they don't separate thousands or decimals.
    const isClear = !has(',') && (cellSeparator === ',' || !has('.'))
    return common ?? (isClear ? '.' : undefined)
  })
}

/**
 * The decimal separators that fit a column: all values have to be numbers, and as many as possible at most `maxValue`.
 */
function getPossibleSeparators({ values, maxValue = Number.POSITIVE_INFINITY }: Cells): DecimalSeparator[] {
  const plausibleCounts = decimalSeparators.map((separator) =>
    values.some((value) => Number.isNaN(numberIn(value, separator)))
      ? -1
      : values.filter((value) => Math.abs(numberIn(value, separator)) <= maxValue).length,
  )
  return values.length
    ? decimalSeparators.filter((_, index) => plausibleCounts[index] === Math.max(0, ...plausibleCounts))
    : []
}
