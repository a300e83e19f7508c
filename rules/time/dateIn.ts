/** What comes first in dates such as "1/2/2025". */
export type Order = 'day' | 'month'

/** Characters in a date, with everything that programs add. Searching longer text would take too long. */
const maxLength = 80
/** Some languages write "13. 6. 2023", with or without a period at the end. */
const numericDate = /^(\d{1,2})([-/.])\s?(\d{1,2})\2\s?(\d{4}|\d\d)\b\.?/
/** In English, which services and programs use: "5 Jun 23", "Jun 5, 2023", "2023-Jun-05" or "June 2023". */
const months = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const numberPattern = '(\\d{4}|\\d\\d?)'
const namedMonthDate = new RegExp(
  `^${numberPattern}?[\\s./-]*(${months.join('|')})[a-z]*[\\s.,/-]*${numberPattern}?(?:[\\s,/-]+${numberPattern})?$`,
  'i',
)
/** The time. It can be before, after, or within the date. After a year, it can have a period, as in "2023 14.30". */
const timePattern =
  /(?:^|[\sT])(\d\d?)(?::|(?<=\d{4}\s\d\d?)\.)(\d\d)(?::(\d\d)(?:[.,](\d{1,3})\d*)?)?\s*(?:([ap])\.?m\.?)?\s*(Z|[ECMP][SD]T|(?:UTC?|GMT)?[+-]\d\d?(?::?\d\d)?|UTC?|GMT)?(?=\s|$)/i
/** The time zones that browsers know by name. */
const zones: Record<string, string> = {
  ...{ EST: '-05:00', CST: '-06:00', MST: '-07:00', PST: '-08:00' },
  ...{ EDT: '-04:00', CDT: '-05:00', MDT: '-06:00', PDT: '-07:00' },
}
/** What else can be next to a date: the day of the week, a comment, or a time zone without a time. */
const extras = /^(sun|mon|tue|wed|thu|fri|sat)[a-z]*[\s.,]+|,?\s*(\(.*\)|Z|UTC|GMT)?$/gi

/**
 * The date in a cell, as "2025-02-01" or "2025-02-01T14:30:00.000". Without a time zone, it is the same day and hour
 * for every reader. A year alone stays a year. If a cell is ambiguous, the `order` of its whole column decides. Without
 * that, the day comes first in dates with periods, and the month in all others.
 */
export default function dateIn(cell: string, order?: Order): string | undefined {
  const text = cell.trim()
  if (text.length > maxLength) return
  const moment = Number(text)
  // Milliseconds from services, or shortened by spreadsheets to "1.7E+12". Numbers with eight digits are days.
  if (Math.abs(moment) >= 1e8 && Math.abs(moment) <= 8.64e15) return new Date(moment).toISOString()
  const [time = '', hours, minutes, seconds = '00', fraction = '', amPm, zone = ''] =
    timePattern.exec(text) ?? []
  const day = dayIn(text.replace(time, ' ').trim().replace(extras, ''), order)
  if (!day || !hours) return day
  const hour = amPm ? (Number(hours) % 12) + (/p/i.test(amPm) ? 12 : 0) : hours
  const isoText = `${day}T${padTwo(hour)}:${minutes}:${seconds}.${fraction.padEnd(3, '0')}`
  return Number.isNaN(Date.parse(`${isoText}Z`)) ? undefined : isoText + (zone && offsetOf(zone))
}

/**
 * Whether the day or the month comes first in a column's dates. A single date such as "31/12/2025" shows it for all.
 * Undefined if no date does.
 */
export function orderIn(cells: string[]): Order | undefined {
  const parts = cells.map((cell) => numericDate.exec(cell.trim()) ?? [])
  const isDayFirst = parts.some(([, first]) => Number(first) > 12)
  const isMonthFirst = parts.some(([, , , second]) => Number(second) > 12)
  return isDayFirst === isMonthFirst ? undefined : isDayFirst ? 'day' : 'month'
}

/**
 * Whether all cells contain full dates that can't be mistaken for other dates or for anything else. Those with a period
 * after the year or the hour don't count, because existing tables have them as text.
 */
export function areDates(cells: string[]): boolean {
  const isDate = (cell: string) =>
    /^(\d{4}[-/]\d\d?[-/]\d|\d\d?([/.])\d\d?\2\d{4}\b|\d\d-\d\d-\d{4}\b)/.test(cell) &&
    !/\d{4}(\s\d\d?)?\./.test(cell) &&
    dateIn(cell)
  if (!cells.length || !cells.every(isDate)) return false
  const ambiguous = cells.filter((cell) => /^\d\d?[-/]/.test(cell))
  return !ambiguous.length || orderIn(ambiguous) !== undefined
}

function dayIn(text: string, order?: Order): string | undefined {
  if (/^\d{4}$/.test(text)) return text
  const [, year, month, day = '1'] =
    /^(\d{4})(\d\d)(\d\d)$/.exec(text) ??
    /^(\d{4})[-/](\d\d?)$/.exec(text) ??
    /^(\d{4})[-/.](\d\d?)[-/.](\d\d?)$/.exec(text) ??
    // As Hungary and Korea write days: "2023. 06. 13."
    /^(\d{4})\.\s*(\d\d?)\.\s*(\d\d?)\.?$/.exec(text) ??
    []
  if (year) return dayOf(year, month!, day)
  const [, before, name, ...after] = namedMonthDate.exec(text) ?? []
  if (name)
    return dayInNamedMonth(
      months.indexOf(name.toLowerCase()) + 1,
      [before, ...after].flatMap((number) => number ?? []),
    )
  const [match, first, separator, second, yearText] = numericDate.exec(text) ?? []
  if (match !== text) return
  const [dayFirst, monthFirst] = [dayOf(yearText!, second!, first!), dayOf(yearText!, first!, second!)]
  return (order ?? (separator === '.' ? 'day' : 'month')) === 'day'
    ? (dayFirst ?? monthFirst)
    : (monthFirst ?? dayFirst)
}

/** Without a day, the year needs four digits, because "Jun 23" is ambiguous. */
function dayInNamedMonth(month: number, [first, last, other]: string[]): string | undefined {
  if (other) return
  if (!last) return first && first.length > 2 ? dayOf(first, month, '1') : undefined
  return first!.length > 2 ? dayOf(first!, month, last) : dayOf(last, month, first!)
}

/** Undefined if the day doesn't exist, such as February 30. */
function dayOf(year: string, month: string | number, day: string): string | undefined {
  // Browsers complete two-digit years the same way.
  const fullYear = year.length > 2 ? year : `${Number(year) < 50 ? 20 : 19}${padTwo(year)}`
  const text = `${fullYear}-${padTwo(month)}-${padTwo(day)}`
  const date = new Date(`${text}T00:00Z`)
  return date.getUTCDate() === Number(day) ? text : undefined
}

function offsetOf(zone: string): string {
  const [, sign, hours = '', minutes = '00'] = /([+-])(\d\d?):?(\d\d)?$/.exec(zone) ?? []
  return sign ? `${sign}${padTwo(hours)}:${minutes}` : (zones[zone.toUpperCase()] ?? 'Z')
}

function padTwo(part: string | number): string {
  return String(part).padStart(2, '0')
}
