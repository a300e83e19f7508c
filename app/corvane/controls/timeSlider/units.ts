const second = 1000
const day = 24 * 60 * 60 * second

/** Units of one length, in milliseconds. */
const fixed: Record<string, number> = {
  Milliseconds: 1,
  Seconds: second,
  Minutes: 60 * second,
  Hours: 60 * 60 * second,
  Days: day,
  Weeks: 7 * day,
}
/** Units of the calendar, in months. */
const calendar: Record<string, number> = { Months: 1, Years: 12, Decades: 120, Centuries: 1200 }

const nameOf = (unit: string) => unit.replace(/^corvaneTimeUnits/, '')

/** The date so many units later, counted in UTC; nothing for a unit that isn't known. */
export function addUnits(date: Date, count: number, unit: string): Date | null {
  const name = nameOf(unit)
  if (fixed[name]) return new Date(date.getTime() + count * fixed[name])
  if (!calendar[name]) return null
  return withMonth(date, date.getUTCFullYear(), date.getUTCMonth() + Math.round(count * calendar[name]))
}

/** The beginning of the unit that the date is in; weeks, decades and centuries keep the time of day. */
export function startOfUnit(date: Date, unit: string): Date {
  const name = nameOf(unit)
  const year = date.getUTCFullYear()
  if (name === 'Months') return new Date(Date.UTC(year, date.getUTCMonth(), 1))
  if (name === 'Weeks') return new Date(date.getTime() - date.getUTCDay() * day)
  if (name === 'Decades') return withMonth(date, year - (year % 10), date.getUTCMonth())
  if (name === 'Centuries') return withMonth(date, year - (year % 100), date.getUTCMonth())
  if (!fixed[name]) return date
  return new Date(Math.floor(date.getTime() / fixed[name]) * fixed[name])
}

/** In a shorter month the 31st is its last day, not one of the next month. */
function withMonth(date: Date, year: number, month: number): Date {
  const result = new Date(date)
  const lastDay = new Date(Date.UTC(year, month + 1, 0)).getUTCDate()
  result.setUTCFullYear(year, month, Math.min(date.getUTCDate(), lastDay))
  return result
}
