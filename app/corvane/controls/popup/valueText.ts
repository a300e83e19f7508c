import { dateFormat, numberFormat } from 'toolkit/formats'
import type Graphic from '../../graphic'
import type { ValueFormat } from './PopupInfo'

interface Field {
  name: string
  type?: string
  domain?: Domain | null
}

interface Domain {
  codedValues?: { code: string | number; name: string }[]
}

/** What of a feature's layer tells how its values are to be read. */
interface Described {
  fields?: Field[] | null
  typeIdField?: string | null
  types?: { id: string | number; name: string; domains?: Record<string, Domain> }[] | null
}

/** A feature's value as a person reads it: names in the place of codes, numbers and dates in the page's way. */
export default function valueText(graphic: Graphic, name: string, format?: ValueFormat | null): string {
  const value = graphic.attributes[name]
  if (value == null || value === '') return ''
  const { fields, typeIdField, types } = (graphic.getLayer() ?? {}) as Described
  const field = fields?.find((field) => field.name === name)
  const subtype = types?.find(
    ({ id }) => typeIdField && String(id) === String(graphic.attributes[typeIdField]),
  )
  if (subtype && name === typeIdField) return subtype.name
  const domain = subtype?.domains?.[name]?.codedValues ? subtype.domains[name] : field?.domain
  const coded = domain?.codedValues?.find(({ code }) => String(code) === String(value))
  if (coded) return coded.name
  if (format?.dateFormat || field?.type === 'corvaneFieldTypeDate') return dateText(value, format?.dateFormat)
  return typeof value === 'number' ? numberText(value, format) : String(value)
}

export function numberText(value: number, format?: ValueFormat | null): string {
  // Ids and years are spoilt by separators, so a number has them only where that is asked for.
  const { places, digitSeparator = false } = format ?? {}
  const digits = places == null ? { maximumFractionDigits: 20 } : fractionDigits(places)
  return numberFormat({ ...digits, useGrouping: digitSeparator }).format(value)
}

function fractionDigits(places: number) {
  const held = Math.min(20, Math.max(0, places))
  return { minimumFractionDigits: held, maximumFractionDigits: held }
}

const days: Record<string, Intl.DateTimeFormatOptions> = {
  shortDate: { dateStyle: 'short' },
  longDate: { dateStyle: 'full' },
  longMonthDayYear: { dateStyle: 'long' },
  dayShortMonthYear: { dateStyle: 'medium' },
  longMonthYear: { month: 'long', year: 'numeric' },
  shortMonthYear: { month: 'short', year: 'numeric' },
  year: { year: 'numeric' },
}

export function dateText(value: unknown, format = 'shortDateShortTime'): string {
  const date = new Date(typeof value === 'string' && /\D/.test(value) ? value : Number(value))
  if (Number.isNaN(date.getTime())) return String(value)
  const [, day = '', length, is24] = /^(.*?)(?:LE)?(?:(Short|Long)Time(24)?)?$/.exec(format) ?? []
  const options = days[day] ?? days['shortDate']!
  const shown = dateFormat(options).format(date)
  if (!length) return shown
  const time = dateFormat({
    ...{ hour: 'numeric', minute: '2-digit' },
    ...(length === 'Long' && { second: '2-digit' }),
    ...(is24 && { hourCycle: 'h23' }),
  })
  return `${shown} ${time.format(date)}`
}
