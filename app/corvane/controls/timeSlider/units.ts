import isDayStart from 'toolkit/isDayStart'

const second = 1000
const day = 24 * 60 * 60 * second

/** Units of fixed length, in milliseconds. */
const fixedUnits: Record<string, number> = {
  Milliseconds: 1,
  Seconds: second,
  Minutes: 60 * second,
  Hours: 60 * 60 * second,
  Days: day,
  Weeks: 7 * day,
}
/** Calendar units, in months. */
const calendarUnits: Record<string, number> = { Months: 1, Years: 12, Decades: 120, Centuries: 1200 }

const getUnitName = (unit: string) => unit.replace(/^corvaneTimeUnits/, '')

/**
 * The date `count` units later, or null if the unit is unknown. From midnight in the user's time zone, days and longer
 * units lead to midnight again, even if the clocks change. Everything else is calculated in UTC.
 */
export function addUnits(date: Date, count: number, unit: string): Date | null {
  const name = getUnitName(unit)
  if (!calendarUnits[name] && !fixedUnits[name]) return null
  return withLocalMidnight(date, name, (from) =>
    fixedUnits[name]
      ? new Date(from.getTime() + count * fixedUnits[name])
      : withMonth(from, from.getUTCFullYear(), from.getUTCMonth() + Math.round(count * calendarUnits[name]!)),
  )
}

/**
 * The start of the unit that contains the date. Weeks keep the time of day. Decades and centuries also keep the month
 * and day. For years, the date doesn't change.
 */
export function getStartOfUnit(date: Date, unit: string): Date {
  const name = getUnitName(unit)
  return withLocalMidnight(date, name, (from) => {
    const year = from.getUTCFullYear()
    if (name === 'Months') return new Date(Date.UTC(year, from.getUTCMonth(), 1))
    if (name === 'Weeks') return new Date(from.getTime() - from.getUTCDay() * day)
    if (name === 'Decades') return withMonth(from, year - (year % 10), from.getUTCMonth())
    if (name === 'Centuries') return withMonth(from, year - (year % 100), from.getUTCMonth())
    if (!fixedUnits[name]) return from
    return new Date(Math.floor(from.getTime() / fixedUnits[name]) * fixedUnits[name])
  })
}

/** If the date is midnight in the user's time zone, treats it as midnight UTC to count days and longer units. */
function withLocalMidnight(date: Date, name: string, calculate: (from: Date) => Date): Date {
  const hasWholeDays = !fixedUnits[name] || fixedUnits[name] % day === 0
  if (!hasWholeDays || !isDayStart(date)) return calculate(date)
  const from = new Date(0)
  from.setUTCFullYear(date.getFullYear(), date.getMonth(), date.getDate())
  const to = calculate(from)
  const result = new Date(2000, 0)
  result.setFullYear(to.getUTCFullYear(), to.getUTCMonth(), to.getUTCDate())
  return result
}

/** In a shorter month, the 31st becomes the last day, not a day of the next month. */
function withMonth(date: Date, year: number, month: number): Date {
  const result = new Date(date)
  const lastDay = new Date(Date.UTC(year, month + 1, 0)).getUTCDate()
  result.setUTCFullYear(year, month, Math.min(date.getUTCDate(), lastDay))
  return result
}
