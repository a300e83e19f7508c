/** A date as clauses write it, in milliseconds; a text without a zone is UTC. */
export default function readDate(text: string): number | undefined {
  const trimmed = text.trim()
  const day = /^(\d{4})-(\d{1,2})-(\d{1,2})(?:[T ]+(\d{1,2}):(\d{2})(?::(\d{2})(\.\d+)?)?)?(Z)?$/i.exec(
    trimmed,
  )
  if (day) {
    const [year, month, date, hours = 0, minutes = 0, seconds = 0] = day
      .slice(1, 7)
      .map((part) => Number(part ?? 0))
    const time =
      Date.UTC(year, month - 1, date, hours, minutes, seconds) + Math.round(Number(day[7] ?? 0) * 1000)
    return new Date(time).getUTCMonth() === month - 1 && hours < 24 && minutes < 60 && seconds < 60
      ? time
      : undefined
  }
  const american = /^(\d{1,2})\/(\d{1,2})\/(\d{4})(.*)$/.exec(trimmed)
  if (american) return readDate(`${american[3]}-${american[1]}-${american[2]}${american[4]}`)
}
