/** A date in the user's time zone, in the format of date inputs, such as "2026-03-09". Empty if there is none. */
export default function toDateInputValue(day: Date | null | undefined): string {
  if (!day || Number.isNaN(day.getTime())) return ''
  return [day.getFullYear(), day.getMonth() + 1, day.getDate()].map(padNumber).join('-')
}

function padNumber(number: number, index: number): string {
  return String(number).padStart(index ? 2 : 4, '0')
}
