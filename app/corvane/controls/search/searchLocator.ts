import type Geometry from '../../geometry/Geometry'
import Point from '../../geometry/Point'
import representativePoint from '../../geometry/representativePoint'
import type CorvaneMap from '../../map'
import type AddressCandidate from '../../tasks/AddressCandidate'
import type { Suggestion } from '../../tasks/locator'
import cancelOnAbort from './cancelOnAbort'
import { normalizeCoordinates } from './coordinates'
import { getReference } from './toResult'
import type { SearchRequest, SearchSource } from './types'

/** The parameters of a search request, apart from what to search for. */
export interface RequestOptions {
  map?: CorvaneMap | null
  /** The maximum number of results. */
  limit: number
  signal?: AbortSignal
}

/** A geocoding service's suggestions for a text. */
export function suggestPlaces(
  source: SearchSource,
  text: string,
  options: RequestOptions,
): Promise<Suggestion[]> {
  const { map, limit: maxSuggestions, signal } = options
  const locator = getLocator(source, map)
  return cancelOnAbort(
    signal,
    locator.suggestLocations({ ...getLocationFilter(source, map), text, maxSuggestions }),
  )
}

/** Finds places for a text, or the address at a location. */
export async function findPlaces(
  source: SearchSource,
  { text, magicKey, geometry, point, latlon }: SearchRequest,
  options: RequestOptions & { distance: number },
): Promise<AddressCandidate[]> {
  const { map, limit: maxLocations, signal } = options
  if (text) {
    const { singleLineFieldName, outFields } = source
    const address = { [singleLineFieldName || 'Single Line Input']: normalizeCoordinates(text) }
    const candidates = await cancelOnAbort(
      signal,
      getLocator(source, map).addressToLocations({
        ...getLocationFilter(source, map),
        address,
        magicKey,
        maxLocations,
        outFields,
      }),
    )
    // Some services return addresses without a location.
    return candidates.filter(({ location: { x, y } }) => Number.isFinite(x) && Number.isFinite(y))
  }
  if (geometry) return findAddress(source, toPoint(geometry), options)
  if (point || latlon) return findAddress(source, point ?? new Point(latlon!, 4326), options)
  if (text === '') return []
  throw new Error('Invalid query type for Locator')
}

/** The address at a location, as a list of one. */
export async function findAddress(
  source: SearchSource | undefined,
  point: Point | null | undefined,
  { map, distance, signal }: Pick<RequestOptions, 'map' | 'signal'> & { distance: number },
): Promise<AddressCandidate[]> {
  if (!point || !source?.locator) throw new Error('No point or source defined for reverse geocoding')
  const maxDistance = source.locationToAddressDistance || distance
  return [await cancelOnAbort(signal, getLocator(source, map).locationToAddress(point, maxDistance))]
}

function getLocator({ locator }: SearchSource, map?: CorvaneMap | null) {
  locator!.outSpatialReference = getReference(map)
  return locator!
}

function getLocationFilter(source: SearchSource, map?: CorvaneMap | null) {
  const { categories, countryCode, sourceCountry, localSearchOptions } = source
  const { distance, minScale } = localSearchOptions ?? {}
  const isNear = !!map && !!distance && minScale != null && (!minScale || map.getScale() <= minScale)
  return {
    categories,
    countryCode: countryCode || sourceCountry,
    searchExtent: getSearchExtent(source, map),
    ...(isNear && { location: map.extent.getCenter(), distance }),
  }
}

export function getSearchExtent({ searchExtent, useMapExtent }: SearchSource, map?: CorvaneMap | null) {
  return searchExtent ?? (useMapExtent ? map?.extent : null) ?? null
}

function toPoint(geometry: Geometry): Point {
  const point = representativePoint(geometry)
  if (!point) throw new Error('Invalid point to reverse geocode')
  return point
}
