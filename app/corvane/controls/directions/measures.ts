import { numberFormat } from 'toolkit/formats'
import { fillTemplate } from 'toolkit/template'
import jsapi from '../../nls/jsapi'
import units from '../../units'

const texts = jsapi.widgets.directions

/** Metres. */
const lengths = {
  METERS: 1,
  KILOMETERS: 1000,
  MILES: 1609.344,
  FEET: 0.3048,
  YARDS: 0.9144,
  NAUTICAL_MILES: 1852,
}

export type LengthUnit = keyof typeof lengths

/** The units that directions can be in. */
export const offeredUnits: string[] = [
  ...[units.KILOMETERS, units.METERS, units.MILES, units.FEET, units.NAUTICAL_MILES],
]

/** "MILES" for "corvaneMiles" as for "corvaneNAUMiles", which is what services call it. */
export function unitKey(name: string | null | undefined): LengthUnit | '' {
  const plain = name?.replace(/^corvane(NAU)?/, 'corvane')
  const [key] = Object.entries(units).find(([, unit]) => unit === plain) ?? []
  return key && key in lengths ? (key as LengthUnit) : ''
}

export function convert(length: number, from: LengthUnit | '', to: LengthUnit | ''): number {
  return from && to && from !== to ? (length * lengths[from]) / lengths[to] : length
}

/** As directions write it, in every language; nothing for what is too short to tell. */
export function formatDistance(
  length: number,
  { unit, from = unit, isLong = false }: { unit: string; from?: string; isLong?: boolean },
): string {
  const key = unitKey(unit)
  const rounded = Math.round(convert(length, unitKey(from), key) * 100 + 1e-9) / 100
  if (!rounded) return ''
  const names = texts.units[key as keyof typeof texts.units]
  const name = names ? names[isLong ? 'name' : 'abbr'] : unit.replace('corvane', '').toLowerCase()
  return `${plainNumber(rounded)} ${name}`
}

/** Hours and minutes; nothing for less than half a minute. */
export function formatTime(minutes: number): string {
  const all = Math.round(minutes)
  if (!(all > 0)) return ''
  const values = { hours: plainNumber(Math.floor(all / 60)), minutes: String(all % 60) }
  const { hours, hoursAndMinutes, minutes: onlyMinutes } = texts.times
  return fillTemplate(all < 60 ? onlyMinutes : all % 60 ? hoursAndMinutes : hours, values)
}

/** The parts that there are, with a dot between them. */
export function together(...parts: string[]): string {
  return parts.filter(Boolean).join(' \u00b7 ')
}

export function plainNumber(value: number, digits?: number): string {
  return numberFormat({
    maximumFractionDigits: digits ?? 2,
    ...(digits !== undefined && { minimumFractionDigits: digits }),
  }).format(value)
}
