import { dateFormat, type LocaleOptions, numberFormat } from '../texts/formats'
import dateIn from '../time/dateIn'
import kindOf from './fieldKinds'
import getCodedValueName, { type DescribedFields, fieldOf } from './getCodedValueName'

/** The format of a value in a web map's pop-ups. */
export interface ValueFormat {
  places?: number
  digitSeparator?: boolean
  /** Such as "shortDate", "longMonthDayYear" or "dayShortMonthYearShortTime24". */
  dateFormat?: string
}

/**
 * The text for an attribute, wherever users see it: names instead of codes, numbers and dates in the user's format, and
 * nothing for missing values.
 */
export default function fieldText(
  attributes: Record<string, unknown>,
  name: string,
  layer: DescribedFields,
  localeOptions: LocaleOptions,
  format?: ValueFormat | null,
): string {
  const value = attributes[name]
  if (value == null || value === '') return ''
  const valueName = getCodedValueName(attributes, name, layer)
  if (valueName != null) return valueName
  // Several values, such as those of a pixel's bands.
  if (Array.isArray(value)) return value.map((part) => formatPart(part, localeOptions, format)).join(', ')
  const field = fieldOf(layer.fields, name)
  const kind = kindOf(field?.type)
  if (format?.dateFormat || kind === 'date')
    return dateText(value, localeOptions, format?.dateFormat ?? field?.format?.dateFormat)
  if (typeof value !== 'number') return String(value)
  const valueFormat = kind === 'id' ? { digitSeparator: false } : (format ?? formatFor([value], field))
  return numberText(value, localeOptions, valueFormat)
}

function formatPart(value: unknown, localeOptions: LocaleOptions, format?: ValueFormat | null): string {
  const number = typeof value === 'string' && value.trim() ? Number(value) : Number.NaN
  return Number.isFinite(number) ? numberText(number, localeOptions, format) : String(value)
}

export function numberText(value: number, localeOptions: LocaleOptions, format?: ValueFormat | null): string {
  const { places, digitSeparator = !format && !mayBeYear(value) } = format ?? {}
  const digits = places == null ? { maximumFractionDigits: 20 } : fractionDigits(places)
  // Some datasets contain the largest possible number where a value is missing.
  const notation = Math.abs(value) >= 1e21 ? 'scientific' : 'standard'
  return numberFormat({ ...digits, notation, useGrouping: digitSeparator }, localeOptions).format(value)
}

/**
 * The format of a field's numbers if no pop-up specifies one: the field's own format, or thousands separators for all
 * numbers except years. Years are in fields of small integers, or in those whose names say so.
 */
export function formatFor(
  values: unknown[],
  { name, type, format }: { name?: string; type?: string; format?: ValueFormat | null } = {},
): ValueFormat | null {
  if (format) return format
  const numbers = values.filter((value) => typeof value === 'number')
  if (!numbers.length) return null
  const mayHoldYears = !type || type.endsWith('SmallInteger') || yearNamePattern.test(name ?? '')
  return { digitSeparator: !mayHoldYears || !numbers.every(mayBeYear) }
}

const yearNamePattern = /year|yr|jahr|jaar|ann[ée]e|año|anno|год|年|년/i

function mayBeYear(value: number): boolean {
  return Number.isInteger(value) && value >= 1000 && value < 3000
}

function fractionDigits(places: number) {
  const clamped = Math.min(20, Math.max(0, places))
  return { minimumFractionDigits: clamped, maximumFractionDigits: clamped }
}

const dayFormats: Record<string, Intl.DateTimeFormatOptions> = {
  // In some languages, the short date style leaves out the century.
  shortDate: { year: 'numeric', month: 'numeric', day: 'numeric' },
  longDate: { dateStyle: 'full' },
  longMonthDayYear: { dateStyle: 'long' },
  dayShortMonthYear: { dateStyle: 'medium' },
  longMonthYear: { month: 'long', year: 'numeric' },
  shortMonthYear: { month: 'short', year: 'numeric' },
  year: { year: 'numeric' },
}

export function dateText(value: unknown, localeOptions: LocaleOptions, format?: string): string {
  const isoText = typeof value === 'string' ? dateIn(value) : undefined
  // A date without a time zone is the same day and hour everywhere.
  const isPlain = isoText !== undefined && !/T.*(Z|[+-]..:..)$/.test(isoText)
  const date = new Date(
    isoText?.includes('T') && isPlain
      ? `${isoText}Z`
      : (isoText ?? (typeof value === 'string' ? Number.NaN : Number(value))),
  )
  if (Number.isNaN(date.getTime())) return String(value)
  const zoneOptions = isPlain ? { ...localeOptions, timeZone: 'UTC' } : localeOptions
  const formatDate = (options: Intl.DateTimeFormatOptions) => dateFormat(options, zoneOptions).format(date)
  if (isoText?.length === 4) return formatDate(dayFormats['year']!)
  const [, day = '', timeStyle, is24] =
    /^(.*?)(?:LE)?(?:(Short|Long)Time(24)?)?$/.exec(format ?? defaultFormat(date, zoneOptions)) ?? []
  const formattedDay = formatDate(dayFormats[day] ?? dayFormats['shortDate']!)
  if (!timeStyle) return formattedDay
  const time = formatDate({
    hour: 'numeric',
    minute: '2-digit',
    ...(timeStyle === 'Long' && { second: '2-digit' }),
    ...(is24 && { hourCycle: 'h23' }),
  })
  return `${formattedDay} ${time}`
}

/** Midnight stands for the whole day, because files and forms store days that way. */
function defaultFormat(date: Date, { timeZone }: LocaleOptions): string {
  // Time zones differ by multiples of 15 minutes, so other times can't be midnight.
  const isDay =
    date.getTime() % 900_000 === 0 &&
    dateFormat({ timeStyle: 'short', hourCycle: 'h23' }, { language: 'en', timeZone }).format(date) ===
      '00:00'
  return isDay ? 'shortDate' : 'shortDateShortTime'
}
