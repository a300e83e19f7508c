import metersOf from 'rules/units/metersOf'
import { numberFormat } from 'toolkit/formats'
import { fillTemplate } from 'toolkit/template'
import jsapi from '../../nls/jsapi'
import units from '../../units'

const texts = jsapi.widgets.directions

/** The units of length that directions support. */
export const supportedUnits: string[] = [
  ...[units.KILOMETERS, units.METERS, units.MILES, units.FEET, units.NAUTICAL_MILES],
]

/** A length with its unit, in the page's language. Empty if it rounds to 0. */
export function formatDistance(
  length: number,
  { unit, from = unit, isLong = false }: { unit: string; from?: string; isLong?: boolean },
): string {
  const [fromMeters, toMeters] = [metersOf(from), metersOf(unit)]
  const converted = fromMeters && toMeters ? (length * fromMeters) / toMeters : length
  const rounded = Math.round(converted * 100 + 1e-9) / 100
  if (!rounded) return ''
  const unitName = unit.replace(/^corvane(NAU)?/, '')
  // "NAUTICAL_MILES" for "NauticalMiles".
  const key = unitName.replace(/\B(?=[A-Z])/, '_').toUpperCase()
  const names = texts.units[key as keyof typeof texts.units]
  const name = names ? names[isLong ? 'name' : 'abbr'] : unitName.toLowerCase()
  return `${formatNumber(rounded)} ${name}`
}

/** Hours and minutes, or an empty string for less than half a minute. */
export function formatTime(minutes: number): string {
  const total = Math.round(minutes)
  if (!(total > 0)) return ''
  const values = { hours: formatNumber(Math.floor(total / 60)), minutes: String(total % 60) }
  const { hours, hoursAndMinutes, minutes: onlyMinutes } = texts.times
  return fillTemplate(total < 60 ? onlyMinutes : total % 60 ? hoursAndMinutes : hours, values)
}

/** Joins the parts that aren't empty with a dot. */
export function joinWithDots(...parts: string[]): string {
  return parts.filter(Boolean).join(' \u00b7 ')
}

export function formatNumber(value: number, digits?: number): string {
  return numberFormat({
    maximumFractionDigits: digits ?? 2,
    ...(digits !== undefined && { minimumFractionDigits: digits }),
  }).format(value)
}
