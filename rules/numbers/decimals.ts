export type Sign = '.' | ','

/** A number that begins with a nought, as house numbers and codes may, is a name. */
const plain = /^-?(0|[1-9]\d{0,14})(e[+-]?\d{1,2})?$/i
const forms = {
  '.': /^-?(?=\.?\d)(0|[1-9]\d{0,14}|[1-9]\d{0,2}(,\d{3})+)?(\.\d+)?(e[+-]?\d{1,2})?$/i,
  ',': /^-?(?=,?\d)(0|[1-9]\d{0,14}|[1-9]\d{0,2}(\.\d{3})+)?(,\d+)?(e[+-]?\d{1,2})?$/i,
}
const signs: Sign[] = ['.', ',']

/** The number in a cell by the sign before its decimals; the other one may part its thousands. */
export function numberIn(cell: string, sign: Sign): number {
  if (plain.test(cell)) return Number(cell)
  if (!forms[sign].test(cell)) return Number.NaN
  return Number(sign === '.' ? cell.replaceAll(',', '') : cell.replaceAll('.', '').replace(',', '.'))
}

export interface Cells {
  values: string[]
  /** Above it no number makes sense, as with degrees. */
  most?: number
}

/**
 * The decimal sign of each column that holds nothing but numbers. "1.137" may be a little more than one or than a
 * thousand: what other columns show holds for it, too, and while none does, it is no number.
 */
export function decimalSigns(columns: Cells[], separator: string): (Sign | undefined)[] {
  const possible = columns.map(signsOf)
  const shown = new Set(possible.flatMap((signs) => (signs.length === 1 ? signs : [])))
  const [common] = shown.size === 1 ? shown : []
  return possible.map((signs, index) => {
    if (signs.length < 2) return signs[0]
    const has = (sign: string) => columns[index]!.values.some((value) => value.includes(sign))
    // Commas between the columns are none in the numbers.
    const isClear = !has(',') && (separator === ',' || !has('.'))
    return common ?? (isClear ? '.' : undefined)
  })
}

/** The signs by which all values are numbers, and as many as can be make sense. */
function signsOf({ values, most = Number.POSITIVE_INFINITY }: Cells): Sign[] {
  const sound = signs.map((sign) =>
    values.some((value) => Number.isNaN(numberIn(value, sign)))
      ? -1
      : values.filter((value) => Math.abs(numberIn(value, sign)) <= most).length,
  )
  return values.length ? signs.filter((_, index) => sound[index] === Math.max(0, ...sound)) : []
}
