const american = /^(\d{1,2})\/(\d{1,2})\/(\d{4})/
const pattern = /^(\d{4})-(\d{1,2})-(\d{1,2})(?:[T ]+(\d{1,2}):(\d{2})(?::(\d{2})(\.\d+)?)?)?Z?$/i

/** The date in a clause, in milliseconds. Clauses use UTC. */
export default function readDate(text: string): number | undefined {
  const [, year, month, date, hours, minutes, seconds, fraction = '.'] =
    pattern.exec(text.trim().replace(american, '$3-$1-$2')) ?? []
  const [mm, dd, HH, MM, SS] = [month, date, hours, minutes, seconds].map((part = '') =>
    part.padStart(2, '0'),
  )
  const time = Date.parse(`${year}-${mm}-${dd}T${HH}:${MM}:${SS}${fraction.padEnd(4, '0').slice(0, 4)}Z`)
  // Undefined if the day doesn't exist, such as February 30.
  return new Date(time).getUTCDate() === Number(date) ? time : undefined
}
