export type Sign = '.' | ','

/** An integer. With a leading zero, as in house numbers and codes, it counts as text. */
const plain = /^-?(0|[1-9]\d{0,14})(e[+-]?\d{1,2})?$/i
const forms = {
  '.': /^-?(?=\.?\d)(0|[1-9]\d{0,14}|[1-9]\d{0,2}(,\d{3})+)?(\.\d+)?(e[+-]?\d{1,2})?$/i,
  ',': /^-?(?=,?\d)(0|[1-9]\d{0,14}|[1-9]\d{0,2}(\.\d{3})+)?(,\d+)?(e[+-]?\d{1,2})?$/i,
}
const signs: Sign[] = ['.', ',']

/** The number in a cell with this decimal sign. The other sign can separate thousands. */
export function numberIn(cell: string, sign: Sign): number {
  if (plain.test(cell)) return Number(cell)
  if (!forms[sign].test(cell)) return Number.NaN
  return Number(sign === '.' ? cell.replaceAll(',', '') : cell.replaceAll('.', '').replace(',', '.'))
}

export interface Cells {
  values: string[]
  /** The largest number that makes sense, such as 90 degrees. */
  most?: number
}

/**
 * The decimal sign of each column that contains only numbers. "1.137" can be a little more than one, or more than a
 * thousand. The sign found in other columns decides, and if there is none, the column isn't numeric.
 */
export function decimalSigns(columns: Cells[], separator: string): (Sign | undefined)[] {
  const possible = columns.map(signsOf)
  const shown = new Set(possible.flatMap((signs) => (signs.length === 1 ? signs : [])))
  const [common] = shown.size === 1 ? shown : []
  return possible.map((signs, index) => {
    if (signs.length < 2) return signs[0]
    const has = (sign: string) => columns[index]!.values.some((value) => value.includes(sign))
    // If commas separate the columns, they don't separate thousands or decimals.
    const isClear = !has(',') && (separator === ',' || !has('.'))
    return common ?? (isClear ? '.' : undefined)
  })
}

/** The decimal signs with which all values are numbers, and the most values make sense. */
function signsOf({ values, most = Number.POSITIVE_INFINITY }: Cells): Sign[] {
  const sound = signs.map((sign) =>
    values.some((value) => Number.isNaN(numberIn(value, sign)))
      ? -1
      : values.filter((value) => Math.abs(numberIn(value, sign)) <= most).length,
  )
  return values.length ? signs.filter((_, index) => sound[index] === Math.max(0, ...sound)) : []
}
