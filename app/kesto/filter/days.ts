import isDayStart from 'toolkit/isDayStart'

// Services keep time in UTC; a user's day is a day of the user's own time.

/** As it stands in a timestamp literal: "2016-05-03 22:00:00". */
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
 * Calendar days: on a day when the clocks change, a day isn't 24 hours, and where they change at midnight it begins
 * at one o'clock. The start of a day leads to the start of another.
 */
export function addDay(date: Date, days = 1): Date {
  const moved = new Date(date)
  moved.setDate(moved.getDate() + days)
  if (isDayStart(date)) moved.setHours(0, 0, 0, 0)
  return moved
}

/** Its last second: some services round what is finer. */
export function endOfDay(date: Date): Date {
  return new Date(addDay(date).getTime() - 1000)
}

export function subtractDay(date: Date): Date {
  return addDay(date, -1)
}

/** Whether a filter's value names a day, as "Tue May 03 2016" does. */
export function isDay(value: unknown): boolean {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value))
}

/** Milliseconds; clocks all over the world differ by quarters of an hour. */
const [minute, hour] = [60_000, 3_600_000]

/**
 * The day that begins at a moment, as its start in the user's own time: whoever wrote the clause may live
 * elsewhere. Some end a day with its last second. None for a moment at which no day begins anywhere.
 */
export function dayBeginningAt(moment: Date): Date | null {
  const time = moment.getTime() + (moment.getUTCSeconds() === 59 ? 1000 : 0)
  const start = new Date(time)
  if (isDayStart(start)) return start
  if (time % (15 * minute)) return null
  // Midnight comes first to New Zealand, 13 hours before it comes to Greenwich, and last to Hawaii.
  const elsewhere = new Date(time + 13 * hour)
  const day = new Date(2000, 0)
  day.setFullYear(elsewhere.getUTCFullYear(), elsewhere.getUTCMonth(), elsewhere.getUTCDate())
  return day
}
