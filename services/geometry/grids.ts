import { createRequire } from 'node:module'
import proj4 from 'proj4'
import ServiceFault from '../ServiceFault'

/** Node and the tests' loader import this package differently, but `require` works the same in both. */
const mgrs: typeof import('mgrs') = createRequire(import.meta.url)('mgrs')

interface FormatOptions {
  digits?: number
  hasSpaces?: boolean
}

interface Format {
  write(longitude: number, latitude: number, options: FormatOptions): string
  /** Returns longitude and latitude, or undefined if the text doesn't have this format. */
  read(text: string): [number, number] | undefined
}

/** Without I and O, which look like digits. */
const letters = 'ABCDEFGHJKLMNPQRSTUVWXYZ'

const militaryGrid: Format = {
  write(longitude, latitude, { digits = 5, hasSpaces = true }) {
    const text = toMgrs(longitude, latitude, digits)
    const [, zone, square, numbers] = /^(\d+[A-Z])([A-Z]{2})(\d*)$/.exec(text)!
    const half = numbers.length / 2
    const parts = [zone.padStart(3, '0'), square, numbers.slice(0, half), numbers.slice(half)]
    return parts.filter(Boolean).join(hasSpaces ? ' ' : '')
  },
  read(text) {
    try {
      return mgrs.toPoint(text.replace(/\s+/g, ''))
    } catch {
      return
    }
  },
}

export const formats: Record<string, Format> = {
  MGRS: militaryGrid,
  USNG: militaryGrid,

  UTM: {
    write(longitude, latitude, { hasSpaces = true }) {
      const zone = /^\d+/.exec(toMgrs(longitude, latitude, 0))![0]
      const band = toMgrs(longitude, latitude, 0)[zone.length]
      const [x, y] = proj4(utmDefinition(Number(zone), latitude < 0)).forward([longitude, latitude])
      const numbers = [String(Math.round(x)).padStart(6, '0'), String(Math.round(y)).padStart(7, '0')]
      return [zone.padStart(2, '0') + band, ...numbers].join(hasSpaces ? ' ' : '')
    },
    read(text) {
      const match =
        /^(\d{1,2})\s*([C-HJ-NP-X])\s*(\d{6}(?:\.\d+)?)\s*M?E?\s*(\d{1,7}(?:\.\d+)?)\s*M?N?$/.exec(
          text.replace(/\s+/g, ' '),
        )
      if (!match || Number(match[1]) < 1 || Number(match[1]) > 60) return
      return proj4(utmDefinition(Number(match[1]), match[2] < 'N')).inverse([
        Number(match[3]),
        Number(match[4]),
      ]) as [number, number]
    },
  },

  /** Cells of half a degree, divided into quarters, and these into ninths. */
  GARS: {
    write(longitude, latitude) {
      const x = Math.min(Math.floor((longitude + 180) * 12), 360 * 12 - 1)
      const y = Math.min(Math.floor((latitude + 90) * 12), 180 * 12 - 1)
      const row = Math.floor(y / 6)
      const quarter = 1 + (Math.floor(x / 3) % 2) + (Math.floor(y / 3) % 2 ? 0 : 2)
      const ninth = 1 + (x % 3) + (2 - (y % 3)) * 3
      const column = String(Math.floor(x / 6) + 1).padStart(3, '0')
      return `${column}${letters[Math.floor(row / 24)]}${letters[row % 24]}${quarter}${ninth}`
    },
    read(text) {
      const match = /^(\d{3})([A-HJ-NP-Q])([A-HJ-NP-Z])([1-4])?([1-9])?$/.exec(text.replace(/\s+/g, ''))
      if (!match || Number(match[1]) < 1 || Number(match[1]) > 720) return
      let x = (Number(match[1]) - 1) / 2 - 180
      let y = (letters.indexOf(match[2]) * 24 + letters.indexOf(match[3])) / 2 - 90
      if (match[4]) {
        x += match[4] === '2' || match[4] === '4' ? 0.25 : 0
        y += match[4] <= '2' ? 0.25 : 0
      }
      if (match[5]) {
        x += ((Number(match[5]) - 1) % 3) / 12
        y += (2 - Math.floor((Number(match[5]) - 1) / 3)) / 12
      }
      return [x, y]
    },
  },

  /** Squares of 15 degrees, squares of one degree in them, and then minutes. */
  GEOREF: {
    write(longitude, latitude, { digits = 5 }) {
      const [x, y] = [Math.min(longitude + 180, 360 - 1e-9), Math.min(latitude + 90, 180 - 1e-9)]
      const minutes = (value: number) =>
        String(Math.floor((value % 1) * 60 * 10 ** (digits - 2) + 1e-6)).padStart(digits, '0')
      const square = [x / 15, y / 15, x % 15, y % 15].map((index) => letters[Math.floor(index)]).join('')
      return digits < 2 ? square : square + minutes(x) + minutes(y)
    },
    read(text) {
      const match = /^([A-HJ-NP-Z])([A-HJ-M])([A-HJ-NP-Q])([A-HJ-NP-Q])((?:\d\d)*)$/.exec(
        text.replace(/\s+/g, ''),
      )
      if (!match) return
      const half = match[5].length / 2
      const minutes = (digits: string) =>
        digits.length < 2 ? 0 : Number(digits) / 10 ** (digits.length - 2) / 60
      return [
        letters.indexOf(match[1]) * 15 + letters.indexOf(match[3]) - 180 + minutes(match[5].slice(0, half)),
        letters.indexOf(match[2]) * 15 + letters.indexOf(match[4]) - 90 + minutes(match[5].slice(half)),
      ]
    },
  },

  DD: degreesFormat((value, digits = 6) => value.toFixed(digits)),
  DDM: degreesFormat((value, digits = 4) => {
    const minutes = Math.round(value * 60 * 10 ** digits) / 10 ** digits
    return `${Math.floor(minutes / 60)} ${pad(minutes % 60, digits)}`
  }),
  DMS: degreesFormat((value, digits = 2) => {
    const seconds = Math.round(value * 3600 * 10 ** digits) / 10 ** digits
    return `${Math.floor(seconds / 3600)} ${pad(Math.floor(seconds / 60) % 60, 0)} ${pad(seconds % 60, digits)}`
  }),
}

/** Writes latitude first, each value with its letter. Also reads signs, degree signs, and either order. */
function degreesFormat(format: (value: number, digits?: number) => string): Format {
  return {
    write(longitude, latitude, { digits, hasSpaces = true }) {
      const texts = [
        format(Math.abs(latitude), digits) + (latitude < 0 ? 'S' : 'N'),
        format(Math.abs(longitude), digits) + (longitude < 0 ? 'W' : 'E'),
      ]
      return texts.join(hasSpaces ? ' ' : ',')
    },
    read(text) {
      const parts = text.includes(',')
        ? text.split(',')
        : /[NSEW]/.test(text)
          ? (text.match(/[NSEW]?[^NSEW]+[NSEW]?/g) ?? [])
          : splitInHalf(text)
      if (parts.length !== 2) return
      const [first, second] = parts.map(parseAngle)
      const isLongitudeFirst = /[EW]/.test(parts[0]) || /[NS]/.test(parts[1])
      const [longitude, latitude] = isLongitudeFirst ? [first, second] : [second, first]
      return Math.abs(latitude) <= 90 && Math.abs(longitude) <= 360 ? [longitude, latitude] : undefined
    },
  }
}

function splitInHalf(text: string): string[] {
  const words = text.split(/\s+/)
  return [words.slice(0, words.length / 2).join(' '), words.slice(words.length / 2).join(' ')]
}

function parseAngle(text: string): number {
  const numbers = (text.match(/\d+(?:\.\d+)?/g) ?? ['NaN']).map(Number)
  const value = numbers.slice(0, 3).reduce((sum, number, i) => sum + number / 60 ** i, 0)
  return /[SW]|^\s*-/.test(text) ? -value : value
}

function pad(value: number, digits: number): string {
  return value.toFixed(digits).padStart(digits ? digits + 3 : 2, '0')
}

function toMgrs(longitude: number, latitude: number, digits: number): string {
  if (!(latitude >= -80 && latitude <= 84)) {
    throw new ServiceFault(400, 'This grid ends at 80 degrees south and 84 degrees north.')
  }
  return mgrs.forward([longitude, latitude], Math.min(5, Math.max(0, digits)))
}

function utmDefinition(zone: number, isSouthern: boolean): string {
  return `+proj=utm +zone=${zone} +datum=WGS84 +units=m${isSouthern ? ' +south' : ''}`
}
