import { numberFormat } from 'toolkit/formats'

/**
 * Formats a measured value with the decimals of `pattern`. Values above a million get up to nine significant digits,
 * and values below 0.1 get two, because the pattern might round them to zero.
 */
export default function formatValue(value: number, pattern: Intl.NumberFormatOptions): string {
  if (value > 1e6) return numberFormat({ maximumSignificantDigits: 9 }).format(value)
  if (value < 0.1)
    return numberFormat({ minimumSignificantDigits: 2, maximumSignificantDigits: 2 }).format(value)
  return numberFormat(pattern).format(value)
}
