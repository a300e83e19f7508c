const days = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']
const months = [
  ...['January', 'February', 'March', 'April', 'May', 'June'],
  ...['July', 'August', 'September', 'October', 'November', 'December'],
]
/** A run of the same letter, or text in quotation marks. */
const tokenPattern = /'([^']*)'|([A-Za-z])\2*/g

/**
 * Writes a date with a pattern such as "EEE MMM dd HH:mm:ss zzz yyyy". Names are English in every locale, because
 * services read them. If the pattern has a time zone, the date is in UTC, and otherwise in local time.
 */
export function formatDate(date: Date, pattern: string): string {
  const hasZone = /z/i.test(pattern.replace(/'[^']*'/g, ''))
  const shifted = new Date(date.getTime() - (hasZone ? 0 : date.getTimezoneOffset() * 60_000))
  const hour = shifted.getUTCHours()
  const values: Record<string, string | number> = {
    y: shifted.getUTCFullYear(),
    M: shifted.getUTCMonth() + 1,
    d: shifted.getUTCDate(),
    E: days[shifted.getUTCDay()]!,
    H: hour,
    h: hour % 12 || 12,
    a: hour < 12 ? 'AM' : 'PM',
    m: shifted.getUTCMinutes(),
    s: shifted.getUTCSeconds(),
    S: shifted.getUTCMilliseconds(),
    z: 'UTC',
    Z: '+0000',
  }
  return pattern.replace(tokenPattern, (run: string, quoted: string | undefined, letter: string) => {
    if (quoted !== undefined) return quoted || "'"
    const { length } = run
    const value = letter === 'M' && length > 2 ? months[shifted.getUTCMonth()]! : values[letter]
    if (value === undefined) return run
    if (typeof value === 'string') return /[EM]/.test(letter) && length < 4 ? value.slice(0, 3) : value
    return letter === 'y' && length === 2 ? String(value).slice(-2) : String(value).padStart(length, '0')
  })
}

/** Reads a date with a pattern. Text that doesn't match the pattern is parsed by the browser. */
export function parseDate(text: string, pattern: string): Date {
  const letters: string[] = []
  const expression = pattern.replace(/'([^']*)'|([A-Za-z])\2*|[^\w\s]/g, (run, quoted, letter) => {
    if (!letter) return (quoted ?? run).replace(/[^\w\s]/g, '\\$&')
    letters.push(letter)
    if (/[zZ]/.test(letter)) return '([A-Za-z]*(?:[+-]\\d\\d?:?(?:\\d\\d)?)?)'
    return /[Ea]/.test(letter) || (letter === 'M' && run.length > 2) ? '([A-Za-z]+)' : '(\\d+)'
  })
  const match = new RegExp(`^\\s*${expression}\\s*$`).exec(text)
  if (!match) return new Date(text)
  const getText = (letter: string) => match[letters.indexOf(letter) + 1 || match.length]
  const getNumber = (letter: string, fallback = 0) => Number(getText(letter) ?? fallback)
  const name = getText('M')?.slice(0, 3).toLowerCase()
  const month = months.findIndex((month) => month.slice(0, 3).toLowerCase() === name)
  const isAfternoon = /^p/i.test(getText('a') ?? '')
  const hour = getText('h') ? (getNumber('h') % 12) + (isAfternoon ? 12 : 0) : getNumber('H')
  const dateParts = [
    getNumber('y', 1970),
    month < 0 ? getNumber('M', 1) - 1 : month,
    getNumber('d', 1),
    ...[hour, getNumber('m'), getNumber('s'), getNumber('S')],
  ] as const
  const zone = getText('z') ?? getText('Z')
  return zone === undefined ? new Date(...dateParts) : new Date(Date.UTC(...dateParts) + getOffset(zone))
}

/** Hours ahead of UTC, by the abbreviations that services use. Browsers only know those of North America. */
const zones: Record<string, number> = {
  WET: 0,
  WEST: 1,
  BST: 1,
  CET: 1,
  CEST: 2,
  EET: 2,
  EEST: 3,
  MSK: 3,
  SAST: 2,
  HKT: 8,
  SGT: 8,
  AWST: 8,
  JST: 9,
  KST: 9,
  ACST: 9.5,
  ACDT: 10.5,
  AEST: 10,
  AEDT: 11,
  NZST: 12,
  NZDT: 13,
  HST: -10,
  AKST: -9,
  AKDT: -8,
  BRT: -3,
  ART: -3,
}

/** The milliseconds to add to a zone's time to get UTC. */
function getOffset(zone: string): number {
  const hours = zones[zone.toUpperCase()]
  if (hours !== undefined) return -hours * 3_600_000
  return Date.parse(`1 Jan 2000 00:00:00 ${zone}`) - Date.UTC(2000, 0, 1) || 0
}
