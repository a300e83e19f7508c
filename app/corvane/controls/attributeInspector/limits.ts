import { substitute } from '../../lang'
import { texts } from './FieldEditor'

export interface Limits {
  minValue?: number
  maxValue?: number
}

/** The error message for a value outside its limits, or an empty string. */
export default function getLimitError(
  value: number,
  { minValue: min = Number.NEGATIVE_INFINITY, maxValue: max = Number.POSITIVE_INFINITY }: Limits,
  format: (value: number) => string,
): string {
  if (value >= min && value <= max) return ''
  const text =
    min === Number.NEGATIVE_INFINITY
      ? texts.NLS_atMost
      : max === Number.POSITIVE_INFINITY
        ? texts.NLS_atLeast
        : texts.NLS_between
  return substitute({ min: format(min), max: format(max) }, text)
}
