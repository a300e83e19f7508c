import Point from '../../geometry/Point'
import { project } from '../../geometry/projection'
import Graphic from '../../graphic'
import type { SearchResult } from './types'

/** Longitude and latitude. */
type Pair = [number, number]

/** What a service read as two coordinates, in the order in which it took them; nothing for other results. */
export function coordinatesOf({ feature, name }: SearchResult): Pair | null {
  const parts = name.split(' ')
  if (feature?.attributes['Addr_type'] !== 'LatLong' || parts.length !== 2) return null
  const pair = parts.map(Number.parseFloat) as Pair
  return pair.every(Number.isFinite) ? pair : null
}

/** The same numbers the other way round, where they can be meant so. */
export function switched([first, second]: Pair): Pair | null {
  const isPlace = Math.abs(first) <= 90 && Math.abs(second) <= 180
  return isPlace && first !== second ? [second, first] : null
}

/** The result of coordinates at the place that they name the other way round. */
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
