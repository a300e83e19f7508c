/** A day of the user's own time as boxes for dates take it, such as "2026-03-09"; empty for none. */
export default function dayText(day: Date | null | undefined): string {
  if (!day || Number.isNaN(day.getTime())) return ''
  return [day.getFullYear(), day.getMonth() + 1, day.getDate()].map(twoDigits).join('-')
}

function twoDigits(number: number, place: number): string {
  return String(number).padStart(place ? 2 : 4, '0')
}
