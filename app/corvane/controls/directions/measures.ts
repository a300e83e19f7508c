import metresOf from 'rules/units/metresOf'
import { numberFormat } from 'toolkit/formats'
import { fillTemplate } from 'toolkit/template'
import jsapi from '../../nls/jsapi'
import units from '../../units'

const texts = jsapi.widgets.directions

/** The units of length that directions support. */
export const offeredUnits: string[] = [
  ...[units.KILOMETERS, units.METERS, units.MILES, units.FEET, units.NAUTICAL_MILES],
]

/** A length with its unit, in the page's language. Empty if it rounds to 0. */
export function formatDistance(
  length: number,
  { unit, from = unit, isLong = false }: { unit: string; from?: string; isLong?: boolean },
): string {
  const [given, shown] = [metresOf(from), metresOf(unit)]
  const converted = given && shown ? (length * given) / shown : length
  const rounded = Math.round(converted * 100 + 1e-9) / 100
  if (!rounded) return ''
  const plain = unit.replace(/^corvane(NAU)?/, '')
  // "NAUTICAL_MILES" for "NauticalMiles".
  const key = plain.replace(/\B(?=[A-Z])/, '_').toUpperCase()
  const names = texts.units[key as keyof typeof texts.units]
  const name = names ? names[isLong ? 'name' : 'abbr'] : plain.toLowerCase()
  return `${plainNumber(rounded)} ${name}`
}

/** Hours and minutes, or an empty string for less than half a minute. */
export function formatTime(minutes: number): string {
  const all = Math.round(minutes)
  if (!(all > 0)) return ''
  const values = { hours: plainNumber(Math.floor(all / 60)), minutes: String(all % 60) }
  const { hours, hoursAndMinutes, minutes: onlyMinutes } = texts.times
  return fillTemplate(all < 60 ? onlyMinutes : all % 60 ? hoursAndMinutes : hours, values)
}

/** Joins the parts that aren't empty with a dot. */
export function together(...parts: string[]): string {
  return parts.filter(Boolean).join(' \u00b7 ')
}

export function plainNumber(value: number, digits?: number): string {
  return numberFormat({
    maximumFractionDigits: digits ?? 2,
    ...(digits !== undefined && { minimumFractionDigits: digits }),
  }).format(value)
}
