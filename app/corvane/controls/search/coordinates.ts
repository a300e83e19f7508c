import { toWestern } from 'toolkit/numbers'
import Point from '../../geometry/Point'
import { project } from '../../geometry/projection'
import Graphic from '../../graphic'
import type { SearchResult } from './types'

/** Longitude and latitude. */
type Pair = [number, number]

// E-mail programs and word processors turn the signs for minutes and seconds into quotation marks, and some people type
// two apostrophes for seconds. Decimal minutes may have no sign before the direction: "40° 48.8 N".
const angle = String.raw`(-?\d{1,3}(?:[.,]\d+)?)\s*°?\s*(?:\b(\d\d?(?:[.,]\d+)?(?=\s*['′’‘])|\d\d?[.,]\d+(?=\s*[NSEW]))\s*['′’‘]?\s*)?(?:(\d\d?(?:[.,]\d+)?)\s*(?:["″”“»«]|['′’‘]{2})\s*)?([NSEW]?)`
// The notation of GPS receivers: "N 40° 48.8' W 96° 42.2'". "N 27 W 30" doesn't match, because it may be an address.
const sidesFirst = /^(?=.*(?:°|\d[.,]\d))([NSEW])\s*(\d[^\p{L}]*?)[\s,;]*([NSEW])\s*(\d[^\p{L}]*)$/iu
const pair = new RegExp(`^${angle}(?:\\s*[,;]\\s*|\\s+)${angle}(\\s+\\p{L}+)?$`, 'iu')

/** Converts coordinates in any language and notation to what geocoding services read. Other texts stay unchanged. */
export function plainCoordinates(text: string): string {
  const plain = toWestern(text).replaceAll('٫', ',').trim().replace(sidesFirst, '$2$1 $4$3')
  const parts = pair.exec(plain.trim())?.slice(1)
  if (!parts) return text
  const unit = parts.pop()
  const both = [parts.slice(0, 4), parts.slice(4)]
  // "12 14 Broadway" is an address.
  if (unit && !both.every(([degrees]) => /[.,]/.test(degrees!))) return text
  const written = both.map(([degrees = '', minutes, seconds, side], index) => {
    const size = [degrees.replace('-', ''), minutes, seconds].reduce(
      (sum, part = '0', power) => sum + Number(part.replace(',', '.')) / 60 ** power,
      0,
    )
    const sign = degrees.startsWith('-') ? '-' : ''
    // Only the map's own coordinate display adds the unit. It puts the latitude first.
    const own = unit && (index ? 'EW' : 'NS')[Number(!!sign)]
    return `${own ? '' : sign}${Number(size.toFixed(9))}${side || own || ''}`
  })
  return written.join(' ')
}

/** A result's coordinates, in the order in which the service read them. Null for other results. */
export function coordinatesOf({ feature, name }: SearchResult): Pair | null {
  const parts = name.split(' ')
  if (feature?.attributes['Addr_type'] !== 'LatLong' || parts.length !== 2) return null
  const pair = parts.map(Number.parseFloat) as Pair
  return pair.every(Number.isFinite) ? pair : null
}

/** Swaps two coordinates. Null if they can't be valid in the other order. */
export function switched([first, second]: Pair): Pair | null {
  const isPlace = Math.abs(first) <= 90 && Math.abs(second) <= 180
  return isPlace && first !== second ? [second, first] : null
}

/** The result for the same two coordinates in the other order. */
export function switchedResult(result: SearchResult): SearchResult | null {
  const pair = coordinatesOf(result)
  const other = pair && switched(pair)
  const { geometry, attributes } = result.feature ?? {}
  if (!other || !geometry) return null
  const place = project(new Point(other, 4326), geometry.spatialReference)
  const name = other.join(' ')
  const feature = new Graphic(place, null, { ...attributes, Match_addr: name, X: other[0], Y: other[1] })
  return { ...result, feature, name, extent: result.extent?.centerAt(place) ?? null }
}
