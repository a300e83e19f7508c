import { dateFormat, numberFormat } from 'toolkit/formats'
import { safeUrl } from 'toolkit/links'
import readMoment from 'toolkit/readMoment'
import { escapeHTML } from 'toolkit/template'
import type { CodedValue } from './Domain'
import kindOf from './fieldKinds'

type Attributes = Record<string, unknown>

export interface CodedDomain {
  type?: string
  codedValues?: CodedValue[] | null
}

/** What a layer, or the description of one, tells of its fields. */
export interface DescribedFields {
  fields?: { name: string; type?: string; domain?: CodedDomain | null }[] | null
  typeIdField?: string | null
  types?: SubType[] | null
}

export interface SubType {
  id: unknown
  name?: string
  /** By field name; "inherited" stands for the field's own. */
  domains?: Record<string, CodedDomain | null | undefined> | null
}

/** How a web map's pop-ups want a value written. */
export interface ValueFormat {
  places?: number
  digitSeparator?: boolean
  /** Such as "shortDate", "longMonthDayYear" or "dayShortMonthYearShortTime24". */
  dateFormat?: string
}

/**
 * An attribute as a person reads it, wherever it stands: names in the place of codes, numbers and dates in the
 * page's way, nothing for what is missing.
 */
export default function fieldText(
  attributes: Attributes,
  name: string,
  layer?: DescribedFields | null,
  format?: ValueFormat | null,
): string {
  const value = attributes[name]
  if (value == null || value === '') return ''
  const coded = codedName(attributes, name, layer)
  if (coded != null) return coded
  // Several values, such as those of a pixel's bands.
  if (Array.isArray(value)) return value.map((part) => plainText(part, format)).join(', ')
  const field = layer?.fields?.find((field) => isSameField(field.name, name))
  const kind = kindOf(field?.type)
  if (format?.dateFormat || kind === 'date') return dateText(value, format?.dateFormat)
  if (typeof value !== 'number') return String(value)
  return numberText(value, kind === 'id' ? { digitSeparator: false } : (format ?? formatFor([value], field)))
}

function plainText(value: unknown, format?: ValueFormat | null): string {
  const number = typeof value === 'string' && value.trim() ? Number(value) : Number.NaN
  return Number.isFinite(number) ? numberText(number, format) : String(value)
}

/** What a code stands for, which may depend on the feature's sub-type. */
function codedName(attributes: Attributes, name: string, layer?: DescribedFields | null): string | undefined {
  const { fields, typeIdField, types } = layer ?? {}
  const type = typeIdField ? typeOf(attributes[typeIdField], types) : undefined
  if (type?.name && isSameField(name, typeIdField!)) return type.name
  const own = type?.domains?.[name]
  const isOwn = own && own.type !== 'inherited'
  return nameOf(
    attributes[name],
    isOwn ? own : fields?.find((field) => isSameField(field.name, name))?.domain,
  )
}

export function typeOf(id: unknown, types?: SubType[] | null): SubType | undefined {
  return types?.find((type) => String(type.id) === String(id))
}

export function nameOf(code: unknown, domain?: CodedDomain | null): string | undefined {
  return domain?.codedValues?.find((coded) => String(coded.code) === String(code))?.name
}

function isSameField(a: string, b: string): boolean {
  return a === b || a.toLowerCase() === b.toLowerCase()
}

export function numberText(value: number, format?: ValueFormat | null): string {
  const { places, digitSeparator = !format && !mayBeYear(value) } = format ?? {}
  const digits = places == null ? { maximumFractionDigits: 20 } : fractionDigits(places)
  // Some data hold the largest number that there is where they lack a value.
  const notation = Math.abs(value) >= 1e21 ? 'scientific' : 'standard'
  return numberFormat({ ...digits, notation, useGrouping: digitSeparator }).format(value)
}

/** Values that stand beside each other, all written in one way. */
export function numberTexts(values: number[]): string[] {
  const format = formatFor(values)
  return values.map((value) => numberText(value, format))
}

/**
 * How numbers of a field are written that nobody gave a format: years without separators, all others with them. Years
 * are small integers, or their field says so.
 */
export function formatFor(
  values: unknown[],
  { name, type }: { name?: string; type?: string } = {},
): ValueFormat | null {
  const numbers = values.filter((value) => typeof value === 'number')
  if (!numbers.length) return null
  const mayHoldYears = !type || type.endsWith('SmallInteger') || yearNames.test(name ?? '')
  return { digitSeparator: !mayHoldYears || !numbers.every(mayBeYear) }
}

const yearNames = /year|yr|jahr|jaar|ann[ée]e|año|anno|год|年|년/i

function mayBeYear(value: number): boolean {
  return Number.isInteger(value) && value >= 1000 && value < 3000
}

function fractionDigits(places: number) {
  const held = Math.min(20, Math.max(0, places))
  return { minimumFractionDigits: held, maximumFractionDigits: held }
}

const days: Record<string, Intl.DateTimeFormatOptions> = {
  // The locale's own short style may leave out the century.
  shortDate: { year: 'numeric', month: 'numeric', day: 'numeric' },
  longDate: { dateStyle: 'full' },
  longMonthDayYear: { dateStyle: 'long' },
  dayShortMonthYear: { dateStyle: 'medium' },
  longMonthYear: { month: 'long', year: 'numeric' },
  shortMonthYear: { month: 'short', year: 'numeric' },
  year: { year: 'numeric' },
}

export function dateText(value: unknown, format = 'shortDateShortTime'): string {
  const date = new Date(
    typeof value === 'string' && Number.isNaN(Number(value)) ? readMoment(value) : Number(value),
  )
  if (Number.isNaN(date.getTime())) return String(value)
  const [, day = '', length, is24] = /^(.*?)(?:LE)?(?:(Short|Long)Time(24)?)?$/.exec(format) ?? []
  const options = days[day] ?? days['shortDate']!
  const shown = dateFormat(options).format(date)
  if (!length) return shown
  const time = dateFormat({
    hour: 'numeric',
    minute: '2-digit',
    ...(length === 'Long' && { second: '2-digit' }),
    ...(is24 && { hourCycle: 'h23' }),
  })
  return `${shown} ${time.format(date)}`
}

/** Markup of a text: an address becomes a link. */
export function linkedText(text: string): string {
  const [markup, address] = [escapeHTML(text), text.trim()]
  if (!/^(https?:\/\/|mailto:)\S+$/i.test(address) || !safeUrl(address)) return markup
  return `<a href="${escapeHTML(address)}" target="_blank" rel="noopener noreferrer">${markup}</a>`
}
