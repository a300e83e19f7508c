import dateIn from './dateIn'

/** Milliseconds of a date that stands in a text. A day without a time is a day of the user's own time. */
export default function readMoment(text: string): number {
  const date = dateIn(text)
  return date ? Date.parse(date.includes('T') ? date : `${date}T00:00`) : Number.NaN
}
