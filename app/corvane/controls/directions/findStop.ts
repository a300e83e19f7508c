import { geodesicDistance } from '../../geometry/geodesicUtils'
import Point from '../../geometry/Point'
import { project } from '../../geometry/projection'
import representativePoint from '../../geometry/representativePoint'
import Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import { whenProjectable } from '../../map/reproject'
import jsapi from '../../nls/jsapi'
import type AddressCandidate from '../../tasks/AddressCandidate'
import type Search from '../Search'
import requestAll from '../search/requestAll'
import type { SearchRequest, SearchResult, SearchSource } from '../search/types'
import { type DirectionsStop, isWaypoint, waypointName } from './stops'

/** Everything that can be converted to a stop. */
export type StopValue =
  | string
  | Point
  | [longitude: number, latitude: number]
  | Graphic
  | DirectionsStop
  | AddressCandidate
  | null
  | undefined

const { error: texts, unlocatedStop } = jsapi.widgets.directions

/** Timeouts in milliseconds: `first` for the first response, then `others` for the rest. */
const timeouts = { first: 30_000, others: 5000 }
/** Shorter timeouts for finding the name of a location, because a stop doesn't need one. */
const nameTimeouts = { first: 6000, others: 1000 }
/** Pixels around a click in which a layer's features are found. */
const clickTolerance = 15

/** Converts a text, location, or feature to a stop. Rejects with an error message for the user. */
export default async function findStop(
  value: StopValue,
  { search, map }: { search: Search | null; map: CorvaneMap },
): Promise<DirectionsStop> {
  if (!value || hasEmptyName(value)) return { name: '' }
  if (isStop(value)) {
    const { name, feature, extent } = value
    const located = await toMapPoint(feature!, map)
    return { name: isWaypoint(value) ? waypointName : String(name), feature: located, extent }
  }
  if (value instanceof Graphic) {
    const { Name: name, isWaypoint: isWaypointStop } = value.attributes
    if (name || isWaypointStop)
      return { name: isWaypointStop ? waypointName : String(name), feature: await toMapPoint(value, map) }
  }
  if (!search) throw new Error(texts.locatorUndefined)
  if (isCandidate(value)) return toStop(search._hydrateResult(value), value.address)
  if (typeof value === 'string' || 'name' in value)
    return findText(typeof value === 'string' ? value : String(value.name), search)
  return nameFeature(await toMapPoint(toGraphic(value), map), { search, map })
}

async function findText(text: string, search: Search): Promise<DirectionsStop> {
  const responses = await searchSources(search, { text })
  const [result] = responses.flatMap(({ results }) => results)
  if (result) return toStop(result, text)
  const hasFailed = responses.some(({ error }) => error)
  throw new Error((hasFailed ? texts.locatorNoAnswer : texts.unknownStop).replace('<name>', () => text))
}

/** Names a location without moving it. Never rejects, because without an address the coordinates are the name. */
async function nameFeature(
  feature: Graphic,
  { search, map }: { search: Search; map: CorvaneMap },
): Promise<DirectionsStop> {
  const point = feature.geometry as Point | null
  if (!point) return { name: unlocatedStop, feature }
  const distance = getGroundDistance(point, clickTolerance * map.getResolution())
  const responses = await searchSources(search, { geometry: point }, distance)
  const [first] = responses.filter(({ results }) => results.length)
  const result = first?.source.featureLayer ? findNearest(first.results, point) : first?.results[0]
  const name = result && getResultName(result)
  return {
    name: name || formatCoordinates(point),
    feature: new Graphic(point, null, result?.feature?.attributes),
  }
}

interface SourceResponse {
  source: SearchSource
  results: SearchResult[]
  error?: Error
}

/** Searches all active sources. The results are in the order of the sources. */
async function searchSources(
  search: Search,
  request: SearchRequest,
  distance?: number,
): Promise<SourceResponse[]> {
  const { sources, activeSourceIndex: active } = search
  const indexes = active === 'all' ? [...sources.keys()] : [active]
  if (distance)
    for (const source of indexes.flatMap((index) => sources[index] ?? []))
      if (source.featureLayer) source.searchQueryParams = { ...source.searchQueryParams, distance }
  const requests = indexes.map(
    (index) => (signal: AbortSignal) => search._search({ ...request, index }, signal),
  )
  const outcomes = await requestAll(requests, request.text ? timeouts : nameTimeouts)
  return outcomes.map((outcome, i) => ({
    source: sources[indexes[i]!]!,
    ...(outcome instanceof Error ? { results: [], error: outcome } : { results: outcome ?? [] }),
  }))
}

function toStop(result: SearchResult, searchText: unknown): DirectionsStop {
  const point = representativePoint(result.feature?.geometry ?? null)
  if (!point) throw new Error(texts.locator)
  const feature = new Graphic(point, null, { ...result.feature!.attributes })
  return { name: getResultName(result) || String(searchText), feature, extent: result.extent }
}

export function resultToStop(result: SearchResult): DirectionsStop {
  return toStop(result, '')
}

/** The name of a result, or its address if the name has only the commas of a template without values. */
function getResultName({ name, feature }: SearchResult): string {
  if (name.replace(/[\s,]/g, '')) return name
  const { Match_addr: match, Addr_type: type, City: city } = feature?.attributes ?? {}
  if (!match) return ''
  const hasCity = type !== 'POI' || !city || String(match).includes(String(city))
  return hasCity ? String(match) : `${match}, ${city}`
}

function findNearest(results: SearchResult[], to: Point): SearchResult | undefined {
  const distanceTo = (result: SearchResult) => {
    const point = representativePoint(result.feature?.geometry ?? null)
    return point ? geodesicDistance(to, point) : Number.POSITIVE_INFINITY
  }
  return results.toSorted((a, b) => distanceTo(a) - distanceTo(b))[0]
}

function getGroundDistance(point: Point, offset: number): number {
  return geodesicDistance(point, point.offset(offset, 0)) || 500
}

/** Longitude and latitude as text. */
function formatCoordinates(point: Point): string {
  try {
    const { x, y } = project(point, { wkid: 4326 })
    return `${x.toFixed(6)} ${y.toFixed(6)}`
  } catch {
    return unlocatedStop
  }
}

function toGraphic(value: Graphic | Point | [number, number]): Graphic {
  if (value instanceof Graphic) return value
  return new Graphic(Array.isArray(value) ? new Point(value, { wkid: 4326 }) : value)
}

/** A copy of a feature as a single point in the map's coordinate system. */
async function toMapPoint({ geometry, attributes }: Graphic, map: CorvaneMap): Promise<Graphic> {
  const point = representativePoint(geometry)
  const reference = map.spatialReference
  const isConverted = !point || point.spatialReference.equals(reference)
  const converted = isConverted
    ? point
    : await whenProjectable([point.spatialReference, reference], () => project(point, reference))
  return new Graphic(converted, null, { ...attributes })
}

function hasEmptyName(value: object | string): boolean {
  return typeof value === 'object' && 'name' in value && !value.name && !('location' in value)
}

function isStop(value: object | string): value is DirectionsStop {
  return typeof value === 'object' && 'feature' in value && !!value.feature && 'name' in value && !!value.name
}

function isCandidate(value: object | string): value is AddressCandidate {
  return typeof value === 'object' && 'address' in value && 'location' in value
}
