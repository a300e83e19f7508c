import { type Feature, type Field, numberOf, valueIn } from './attributes'

/** The name that services use for a missing value. */
export const missingValue = '<Null>'
export const defaultDelimiter = ', '

function keyOf(value: unknown): string {
  return String(value instanceof Date ? value.getTime() : (value ?? missingValue))
}

/** The key of a feature's class, which consists of the values of up to three fields. */
export function getClassKey<F extends Feature>(
  fields: (Field<F> | null | undefined)[],
  feature: F,
  delimiter?: string | null,
): string {
  const values = fields.filter(Boolean).map((field) => keyOf(valueIn(field, feature)))
  return values.join(delimiter ?? defaultDelimiter)
}

/** Classes by the keys that `getClassKey` returns. */
export function byValue<T extends { value?: unknown }>(classes: readonly T[]): Map<string, T> {
  return new Map(classes.map((each) => [keyOf(each.value), each]))
}

/** Normalization types: the page's names for them, and the services' names. */
export const normalizations = {
  field: 'corvaneNormalizeByField',
  log: 'corvaneNormalizeByLog',
  'percent-of-total': 'corvaneNormalizeByPercentOfTotal',
} as const

/** The number by which a feature is classified: a field's value, or its logarithm or share. */
export interface Measure<F extends Feature = Feature> {
  field?: Field<F> | null
  normalizationType?: string | null
  normalizationField?: string | null
  normalizationTotal?: number | null
}

export function measure<F extends Feature>(
  { field, normalizationType, normalizationField, normalizationTotal }: Measure<F>,
  feature: F,
): number | null {
  const value = numberOf(field, feature)
  if (value === null) return null
  switch (normalizationType) {
    case normalizations.log:
      return value > 0 ? Math.log10(value) : null
    case normalizations['percent-of-total']:
      return normalizationTotal ? (value / normalizationTotal) * 100 : null
    case normalizations.field: {
      const divisor = numberOf(normalizationField, feature)
      return divisor ? value / divisor : null
    }
  }
  return value
}

export interface Range {
  minValue: number
  maxValue: number
}

export interface StoredRanges<T> {
  minValue?: number | null
  classBreakInfos?: (T & { classMinValue?: number | null; classMaxValue: number })[] | null
}

/** The ranges of a stored renderer. A range without `classMinValue` begins where the previous one ends. */
export function rangesIn<T>({ minValue, classBreakInfos }: StoredRanges<T>) {
  let lowest = Number(minValue ?? Number.NEGATIVE_INFINITY)
  return (classBreakInfos ?? []).map(({ classMinValue, classMaxValue, ...rest }) => {
    const range = { ...rest, minValue: Number(classMinValue ?? lowest), maxValue: Number(classMaxValue) }
    lowest = range.maxValue
    return range
  })
}

/** The range of a value. On a border, this is the lower range, unless ranges exclude their upper ends. */
export function rangeOf<T extends Range>(
  ranges: readonly T[],
  value: number | null,
  isMaxInclusive = true,
): T | undefined {
  if (value === null) return undefined
  return ranges.find(
    ({ minValue, maxValue }) => value >= minValue && (isMaxInclusive ? value <= maxValue : value < maxValue),
  )
}
