import { numberFormat } from 'toolkit/formats'

/**
 * A measured value for people: with the decimals of `pattern`, above a million with nine digits, and where two
 * decimals would leave nothing of it with two digits that count.
 */
export default function writeValue(value: number, pattern: Intl.NumberFormatOptions): string {
  if (value > 1e6) return numberFormat({ maximumSignificantDigits: 9 }).format(value)
  if (value < 0.1)
    return numberFormat({ minimumSignificantDigits: 2, maximumSignificantDigits: 2 }).format(value)
  return numberFormat(pattern).format(value)
}
