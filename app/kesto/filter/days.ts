/** Services keep time in UTC; a user's day is a day of the user's own time. */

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

export function subtractDay(date: Date): Date {
  return addDay(date, -1)
}

/** Whether a filter's value names a day, as "Tue May 03 2016" does. */
export function isDay(value: unknown): boolean {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value))
}

/** Whether it is the first moment of a day in the user's time. */
export function isDayStart(date: Date): boolean {
  const start = new Date(date)
  start.setHours(0, 0, 0, 0)
  return start.getTime() === date.getTime()
}
