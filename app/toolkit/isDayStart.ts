/** Whether a date is the first moment of a day in the user's time zone. */
export default function isDayStart(date: Date): boolean {
  const start = new Date(date)
  start.setHours(0, 0, 0, 0)
  return start.getTime() === date.getTime()
}
