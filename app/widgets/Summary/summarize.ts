import type Graphic from 'corvane/graphic'
import { numberFormat } from 'toolkit/formats'
import type { SummaryField } from './SummaryConfig'

export interface SummaryEntry extends Omit<SummaryField, 'type'> {
  type: SummaryField['type'] | 'COUNT'
}

const statistics: Record<SummaryField['type'], (values: number[]) => number> = {
  SUM: sum,
  AVG: (values) => sum(values) / values.length,
  MIN: (values) => values.reduce((min, value) => Math.min(min, value)),
  MAX: (values) => values.reduce((max, value) => Math.max(max, value)),
}

/**
 * Calculates one value for each entry, like services do: empty values don't count, and without any, there's no average.
 */
export default function summarize(features: Graphic[], entries: SummaryEntry[]): (number | null)[] {
  return entries.map(({ type, field }) => {
    if (type === 'COUNT') return features.length
    const values = features.flatMap(({ attributes }) => {
      const value = attributes[field]
      return value == null || value === '' || Number.isNaN(Number(value)) ? [] : Number(value)
    })
    if (!values.length) return type === 'SUM' ? 0 : null
    // Removes the rounding error of adding fractions.
    return Number(statistics[type]?.(values).toPrecision(15))
  })
}

function sum(values: number[]): number {
  return values.reduce((total, value) => total + value, 0)
}

/** Number formats, from the most detailed to the shortest. */
const formats: Intl.NumberFormatOptions[] = [
  { maximumFractionDigits: 2, maximumSignificantDigits: 3, roundingPriority: 'morePrecision' },
  { maximumFractionDigits: 0 },
  { maximumFractionDigits: 0, useGrouping: false },
]

/** Formats a number in up to `maxLength` characters. Counters only have Latin digits, ".", ",", and "-". */
export function counterText(value: number | null, maxLength: number): string {
  if (value === null) return '-'
  const texts = formats.map((format) =>
    numberFormat({ ...format, numberingSystem: 'latn' })
      .format(value)
      .replace(/\u2212/g, '-')
      .replace(/[\u200e\u200f\u061c]/g, ''),
  )
  // If no format fits, show a dash: without its first digits, a number would look like another one.
  return texts.find(({ length }) => length <= maxLength) ?? '-'
}
