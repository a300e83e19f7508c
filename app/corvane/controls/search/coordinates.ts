import { toWestern } from 'toolkit/numbers'
import Point from '../../geometry/Point'
import { project } from '../../geometry/projection'
import Graphic from '../../graphic'
import type { SearchResult } from './types'

/** Longitude and latitude. */
type Pair = [number, number]

// E-mail programs and word processors turn the signs for minutes and seconds into quotation marks, and some people type
// two apostrophes for seconds. Decimal minutes may have no sign before the direction: "40° 48.8 N".
const anglePattern = String.raw`(-?\d{1,3}(?:[.,]\d+)?)\s*°?\s*(?:\b(\d\d?(?:[.,]\d+)?(?=\s*['′’‘])|\d\d?[.,]\d+(?=\s*[NSEW]))\s*['′’‘]?\s*)?(?:(\d\d?(?:[.,]\d+)?)\s*(?:["″”“»«]|['′’‘]{2})\s*)?([NSEW]?)`
// The notation of GPS receivers: "N 40° 48.8' W 96° 42.2'". "N 27 W 30" doesn't match, because it may be an address.
const directionFirst = /^(?=.*(?:°|\d[.,]\d))([NSEW])\s*(\d[^\p{L}]*?)[\s,;]*([NSEW])\s*(\d[^\p{L}]*)$/iu
const pairPattern = new RegExp(`^${anglePattern}(?:\\s*[,;]\\s*|\\s+)${anglePattern}(\\s+\\p{L}+)?$`, 'iu')

/** Converts coordinates in any language and notation to what geocoding services read. Other texts stay unchanged. */
export function normalizeCoordinates(text: string): string {
  const normalized = toWestern(text).replaceAll('٫', ',').trim().replace(directionFirst, '$2$1 $4$3')
  const parts = pairPattern.exec(normalized.trim())?.slice(1)
  if (!parts) return text
  const unit = parts.pop()
  const halves = [parts.slice(0, 4), parts.slice(4)]
  // "12 14 Broadway" is an address.
  if (unit && !halves.every(([degrees]) => /[.,]/.test(degrees!))) return text
  const formatted = halves.map(([degrees = '', minutes, seconds, direction], index) => {
    const magnitude = [degrees.replace('-', ''), minutes, seconds].reduce(
      (sum, part = '0', power) => sum + Number(part.replace(',', '.')) / 60 ** power,
      0,
    )
    const sign = degrees.startsWith('-') ? '-' : ''
    // Only the map's own coordinate display adds the unit. It puts the latitude first.
    const impliedDirection = unit && (index ? 'EW' : 'NS')[Number(!!sign)]
    return `${impliedDirection ? '' : sign}${Number(magnitude.toFixed(9))}${direction || impliedDirection || ''}`
  })
  return formatted.join(' ')
}

/** A result's coordinates, in the order in which the service read them. Null for other results. */
export function readCoordinates({ feature, name }: SearchResult): Pair | null {
  const parts = name.split(' ')
  if (feature?.attributes['Addr_type'] !== 'LatLong' || parts.length !== 2) return null
  const pair = parts.map(Number.parseFloat) as Pair
  return pair.every(Number.isFinite) ? pair : null
}

/** Swaps two coordinates. Null if they can't be valid in the other order. */
export function swapCoordinates([first, second]: Pair): Pair | null {
  const isValid = Math.abs(first) <= 90 && Math.abs(second) <= 180
  return isValid && first !== second ? [second, first] : null
}

/** The result for the same two coordinates in the other order. */
export function swapResultCoordinates(result: SearchResult): SearchResult | null {
  const pair = readCoordinates(result)
  const swapped = pair && swapCoordinates(pair)
  const { geometry, attributes } = result.feature ?? {}
  if (!swapped || !geometry) return null
  const point = project(new Point(swapped, 4326), geometry.spatialReference)
  const name = swapped.join(' ')
  const feature = new Graphic(point, null, { ...attributes, Match_addr: name, X: swapped[0], Y: swapped[1] })
  return { ...result, feature, name, extent: result.extent?.centerAt(point) ?? null }
}
