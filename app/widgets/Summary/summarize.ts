import type Graphic from 'corvane/graphic'
import { numberFormat } from 'toolkit/formats'
import type { SummaryField } from './SummaryConfig'

export interface SummaryEntry extends Omit<SummaryField, 'type'> {
  type: SummaryField['type'] | 'COUNT'
}

const statistics: Record<SummaryField['type'], (values: number[]) => number> = {
  SUM: sum,
  AVG: (values) => sum(values) / values.length,
  MIN: (values) => values.reduce((least, value) => Math.min(least, value)),
  MAX: (values) => values.reduce((most, value) => Math.max(most, value)),
}

/** One value for each entry, as a service has them: what is empty doesn't count, and of nothing there is no average. */
export default function summarize(features: Graphic[], entries: SummaryEntry[]): (number | null)[] {
  return entries.map(({ type, field }) => {
    if (type === 'COUNT') return features.length
    const values = features.flatMap(({ attributes }) => {
      const value = attributes[field.trim()]
      return value == null || value === '' || Number.isNaN(Number(value)) ? [] : Number(value)
    })
    if (!values.length) return type === 'SUM' ? 0 : null
    // Without what adding fractions leaves at the end.
    return Number(statistics[type]?.(values).toPrecision(15))
  })
}

function sum(values: number[]): number {
  return values.reduce((total, value) => total + value, 0)
}

/** From the fullest form to the shortest. */
const forms: Intl.NumberFormatOptions[] = [
  { maximumFractionDigits: 2, maximumSignificantDigits: 3, roundingPriority: 'morePrecision' },
  { maximumFractionDigits: 0 },
  { maximumFractionDigits: 0, useGrouping: false },
]

/** A number as it stands on a counter with so many places, which has Latin digits, ".", "," and "-" alone. */
export function counterText(value: number | null, places: number): string {
  if (value === null) return '-'
  const texts = forms.map((form) =>
    numberFormat({ ...form, numberingSystem: 'latn' })
      .format(value)
      .replace(/\u2212/g, '-')
      .replace(/[\u200e\u200f\u061c]/g, ''),
  )
  // Cut off at its front, a number would be another one.
  return texts.find(({ length }) => length <= places) ?? '-'
}
