/*
 * Turns attribute values into display text. valueText takes the first form that applies: the name
 * of a type or code, a date, a number, and finally the plain string. It hands dates and numbers to
 * dateText and numberText, which other modules can also call directly.
 */
import { dateFormat, numberFormat } from 'toolkit/formats'
import type Graphic from '../../graphic'
import type DescribedLayer from '../../layers/features/DescribedLayer'
import type { ValueFormat } from './PopupInfo'

/** A feature's value as a person reads it: names in the place of codes, numbers and dates in the page's way. */
export default function valueText(graphic: Graphic, name: string, format?: ValueFormat | null): string {
  const value = graphic.attributes[name]
  if (value == null || value === '') return ''
  // The layer can be null or lack these methods, hence the optional calls below.
  const layer = graphic.getLayer() as Partial<DescribedLayer> | null
  const type = name === layer?.typeIdField ? layer.getType?.(graphic) : null
  const coded = type?.name ?? layer?.getDomain?.(name, { feature: graphic })?.getName(value)
  if (coded != null) return coded
  const isDate = layer?.getField?.(name)?.type === 'corvaneFieldTypeDate'
  // A date format alone is enough to treat the value as a date, whatever the field's type.
  if (format?.dateFormat || isDate) return dateText(value, format?.dateFormat)
  return typeof value === 'number' ? numberText(value, format) : String(value)
}

export function numberText(value: number, format?: ValueFormat | null): string {
  // Ids and years are spoilt by separators, so a number has them only where that is asked for.
  const { places, digitSeparator = false } = format ?? {}
  // Intl rounds to three decimals by default, so the limit is raised when no places are given.
  const digits = places == null ? { maximumFractionDigits: 20 } : fractionDigits(places)
  return numberFormat({ ...digits, useGrouping: digitSeparator }).format(value)
}

function fractionDigits(places: number) {
  // Keeps the digits within 0 to 20: -2 becomes 0 and 25 becomes 20.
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
  // A string of digits alone counts as milliseconds, like a number. Other strings are parsed as
  // dates.
  const date = new Date(typeof value === 'string' && /\D/.test(value) ? value : Number(value))
  if (Number.isNaN(date.getTime())) return String(value)
  // "shortDateLongTime24" splits into "shortDate", "Long" and "24". An "LE" after the day part is
  // dropped.
  const [, day = '', length, is24] = /^(.*?)(?:LE)?(?:(Short|Long)Time(24)?)?$/.exec(format) ?? []
  // An unknown day part falls back to the short date.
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
