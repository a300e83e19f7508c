/** What comes first in dates such as "1/2/2025". */
export type Order = 'day' | 'month'

/** Letters of a date with all that programs write; to look through whole essays takes long. */
const longest = 80
/** In English, as services and programs write them. */
const named = /\b(jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*\b.*\b\d{4}\b/i
const short = /^(\d{1,2})([-/.])(\d{1,2})\2(\d{4}|\d\d)\b/
const clock =
  /^(.*\d)(?:T|,?\s+)(\d{1,2}):(\d\d)(?::(\d\d)(?:[.,](\d{1,3})\d*)?)?\s*(?:([ap])\.?m\.?)?\s*(Z|UTC|GMT|[+-]\d\d(?::?\d\d)?)?$/i

/**
 * The date in a cell, as "2025-02-01" or "2025-02-01T14:30:00.000": the same day and hour for every reader, unless a
 * zone stands behind it. A year alone stays one. Dots part a day from its month; with other signs the `order` of the
 * whole column tells what one cell may leave open, and without one the month comes first.
 */
export default function dateIn(cell: string, order: Order = 'month'): string | undefined {
  const text = cell.trim()
  if (text.length > longest) return
  // Milliseconds, as services write them.
  if (/^-?\d{9,15}$/.test(text)) return new Date(Number(text)).toISOString()
  if (named.test(text)) return namedDateIn(text)
  const [, date = text, hours, minutes, seconds = '00', fraction = '', half, zone = ''] =
    clock.exec(text) ?? []
  const day = dayIn(date, order)
  if (!day || !hours) return day
  const hour = half ? (Number(hours) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hours)
  if (hour > 23 || Number(minutes) > 59 || Number(seconds) > 59) return
  const offset = /^[a-z]/i.test(zone) ? 'Z' : zone.replace(/^(...):?(..)?$/, (_, h, m = '00') => `${h}:${m}`)
  return `${day}T${two(hour)}:${minutes}:${seconds}.${fraction.padEnd(3, '0')}${offset}`
}

/** What comes first in a column's dates, as far as they show it: one such as "31/12/2025" tells of all. */
export function orderIn(cells: string[]): Order | undefined {
  const parts = cells.map((cell) => short.exec(cell.trim()) ?? [])
  const isDay = parts.some(([, first]) => Number(first) > 12)
  const isMonth = parts.some(([, , sign, second]) => sign !== '.' && Number(second) > 12)
  return isDay === isMonth ? undefined : isDay ? 'day' : 'month'
}

/** Whether all cells hold dates with their day, which can't be taken for others or for something else. */
export function areDates(cells: string[]): boolean {
  const isDate = (cell: string) =>
    /^(\d{4}[-/]\d\d?[-/]\d|\d\d?([-/.])\d\d?\2\d{4}\b)/.test(cell) && dateIn(cell)
  if (!cells.length || !cells.every(isDate)) return false
  const open = cells.filter((cell) => /^\d\d?[-/]/.test(cell))
  return !open.length || orderIn(open) !== undefined
}

function dayIn(text: string, order: Order): string | undefined {
  if (/^\d{4}$/.test(text)) return text
  const [, year, month, day = '1'] =
    /^(\d{4})(\d\d)(\d\d)$/.exec(text) ??
    /^(\d{4})-(\d\d?)$/.exec(text) ??
    /^(\d{4})[-/.](\d\d?)[-/.](\d\d?)$/.exec(text) ??
    []
  if (year) return dayOf(year, month!, day)
  const [whole, one, sign, other, end] = short.exec(text) ?? []
  if (whole !== text) return
  // Of two digits, as browsers take them.
  const full = end!.length > 2 ? end! : `${Number(end) < 50 ? 20 : 19}${end}`
  const [dayFirst, monthFirst] = [
    dayOf(full, other!, one!),
    sign === '.' ? undefined : dayOf(full, one!, other!),
  ]
  return order === 'day' ? (dayFirst ?? monthFirst) : (monthFirst ?? dayFirst)
}

/** There is no 30 February. */
function dayOf(year: string, month: string, day: string): string | undefined {
  const text = `${year}-${two(month)}-${two(day)}`
  const date = new Date(`${text}T00:00Z`)
  return date.getUTCDate() === Number(day) ? text : undefined
}

function namedDateIn(text: string): string | undefined {
  const hasZone = /\b(UTC|GMT|[A-Z]{3}T)\b|[+-]\d{4}\b/.test(text)
  const date = new Date(hasZone ? text : `${text} UTC`)
  if (Number.isNaN(date.getTime())) return
  const written = date.toISOString()
  return hasZone ? written : written.slice(0, text.includes(':') ? -1 : 10)
}

function two(part: string | number): string {
  return String(part).padStart(2, '0')
}
