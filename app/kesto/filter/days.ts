import isDayStart from 'toolkit/isDayStart'

// Services store times in UTC, but days in filters are in the user's time zone.

/** Formats a date as in a timestamp literal: "2016-05-03 22:00:00". */
export function formatDate(date: Date): string {
  return date.toISOString().slice(0, 19).replace('T', ' ')
}

export function isDateString(text: string): boolean {
  return /^\d{4}-\d\d-\d\d( \d\d:\d\d:\d\d)?$/.test(text)
}

export function parseDate(text: string): Date {
  return new Date(`${text.replace(' ', 'T')}${text.includes(' ') ? '' : 'T00:00:00'}Z`)
}

/**
 * Moves a date by calendar days, which don't always have 24 hours: the clocks may change. If they change at midnight,
 * the day starts at one o'clock. The start of a day always leads to the start of another.
 */
export function addDay(date: Date, days = 1): Date {
  const moved = new Date(date)
  moved.setDate(moved.getDate() + days)
  if (isDayStart(date)) moved.setHours(0, 0, 0, 0)
  return moved
}

/** The last second of a day. Some services round anything more precise. */
export function endOfDay(date: Date): Date {
  return new Date(addDay(date).getTime() - 1000)
}

export function subtractDay(date: Date): Date {
  return addDay(date, -1)
}

/** Whether a filter's value is a day, such as "Tue May 03 2016". */
export function isDay(value: unknown): boolean {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value))
}

/** In milliseconds. Time zones differ by multiples of 15 minutes. */
const [minute, hour] = [60_000, 3_600_000]

/**
 * The day that begins at a moment, as its start in the user's time zone. The author of the clause may live in another
 * one, and some clauses end a day at its last second. Returns null if no day begins anywhere at that moment.
 */
export function dayBeginningAt(moment: Date): Date | null {
  const time = moment.getTime() + (moment.getUTCSeconds() === 59 ? 1000 : 0)
  const start = new Date(time)
  if (isDayStart(start)) return start
  if (time % (15 * minute)) return null
  // Midnight comes first to New Zealand, 13 hours before it comes to Greenwich, and last to Hawaii.
  const inNewZealand = new Date(time + 13 * hour)
  const day = new Date(2000, 0)
  day.setFullYear(inNewZealand.getUTCFullYear(), inNewZealand.getUTCMonth(), inNewZealand.getUTCDate())
  return day
}
