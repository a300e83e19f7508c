import type Geometry from '../../geometry/Geometry'
import Point from '../../geometry/Point'
import representativePoint from '../../geometry/representativePoint'
import type CorvaneMap from '../../map'
import type AddressCandidate from '../../tasks/AddressCandidate'
import type { Suggestion } from '../../tasks/locator'
import { plainCoordinates } from './coordinates'
import stoppedBy from './stoppedBy'
import { referenceOf } from './toResult'
import type { SearchRequest, SearchSource } from './types'

/** The parameters of a search request, apart from what to search for. */
export interface Asking {
  map?: CorvaneMap | null
  /** The maximum number of results. */
  limit: number
  signal?: AbortSignal
}

/** A geocoding service's suggestions for a text. */
export function suggestPlaces(source: SearchSource, text: string, asking: Asking): Promise<Suggestion[]> {
  const { map, limit: maxSuggestions, signal } = asking
  const locator = locatorFor(source, map)
  return stoppedBy(signal, locator.suggestLocations({ ...whereabouts(source, map), text, maxSuggestions }))
}

/** Finds places for a text, or the address at a location. */
export async function findPlaces(
  source: SearchSource,
  { text, magicKey, geometry, point, latlon }: SearchRequest,
  asking: Asking & { distance: number },
): Promise<AddressCandidate[]> {
  const { map, limit: maxLocations, signal } = asking
  if (text) {
    const { singleLineFieldName, outFields } = source
    const address = { [singleLineFieldName || 'Single Line Input']: plainCoordinates(text) }
    const found = await stoppedBy(
      signal,
      locatorFor(source, map).addressToLocations({
        ...whereabouts(source, map),
        address,
        magicKey,
        maxLocations,
        outFields,
      }),
    )
    // Some services return addresses without a location.
    return found.filter(({ location: { x, y } }) => Number.isFinite(x) && Number.isFinite(y))
  }
  if (geometry) return addressAt(source, placeIn(geometry), asking)
  if (point || latlon) return addressAt(source, point ?? new Point(latlon!, 4326), asking)
  if (text === '') return []
  throw new Error('Invalid query type for Locator')
}

/** The address at a location, as a list of one. */
export async function addressAt(
  source: SearchSource | undefined,
  point: Point | null | undefined,
  { map, distance, signal }: Pick<Asking, 'map' | 'signal'> & { distance: number },
): Promise<AddressCandidate[]> {
  if (!point || !source?.locator) throw new Error('No point or source defined for reverse geocoding')
  const within = source.locationToAddressDistance || distance
  return [await stoppedBy(signal, locatorFor(source, map).locationToAddress(point, within))]
}

function locatorFor({ locator }: SearchSource, map?: CorvaneMap | null) {
  locator!.outSpatialReference = referenceOf(map)
  return locator!
}

function whereabouts(source: SearchSource, map?: CorvaneMap | null) {
  const { categories, countryCode, sourceCountry, localSearchOptions } = source
  const { distance, minScale } = localSearchOptions ?? {}
  const isNear = !!map && !!distance && minScale != null && (!minScale || map.getScale() <= minScale)
  return {
    categories,
    countryCode: countryCode || sourceCountry,
    searchExtent: searchExtentOf(source, map),
    ...(isNear && { location: map.extent.getCenter(), distance }),
  }
}

export function searchExtentOf({ searchExtent, useMapExtent }: SearchSource, map?: CorvaneMap | null) {
  return searchExtent ?? (useMapExtent ? map?.extent : null) ?? null
}

function placeIn(geometry: Geometry): Point {
  const place = representativePoint(geometry)
  if (!place) throw new Error('Invalid point to reverse geocode')
  return place
}
