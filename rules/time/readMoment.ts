/** Milliseconds of a date that stands in a text. A day without a time is a day of the user's own time. */
export default function readMoment(text: string): number {
  const day = text.trim()
  return Date.parse(/^\d{4}-\d\d(-\d\d)?$/.test(day) ? `${day}T00:00` : text)
}
