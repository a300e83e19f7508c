import dateIn from './dateIn'

/** The date in a text, in milliseconds. A day without a time starts at midnight in the user's time zone. */
export default function readMoment(text: string): number {
  const date = dateIn(text)
  return date ? Date.parse(date.includes('T') ? date : `${date}T00:00`) : Number.NaN
}
