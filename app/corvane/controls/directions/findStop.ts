import { geodesicDistance } from '../../geometry/geodesicUtils'
import Point from '../../geometry/Point'
import { project } from '../../geometry/projection'
import representativePoint from '../../geometry/representativePoint'
import Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import { whenProjectable } from '../../map/inReference'
import jsapi from '../../nls/jsapi'
import type AddressCandidate from '../../tasks/AddressCandidate'
import type Search from '../Search'
import askAll from '../search/askAll'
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

/** Timeouts in milliseconds: `whole` until the first source responds, and then `more` for the others. */
const patience = { whole: 30_000, more: 5000 }
/** Shorter timeouts for finding the name of a location, because a stop doesn't need one. */
const patienceForNames = { whole: 6000, more: 1000 }
/** Pixels around a click in which a layer's features are found. */
const reach = 15

/** Converts a text, location, or feature to a stop. Rejects with an error message for the user. */
export default async function findStop(
  value: StopValue,
  { search, map }: { search: Search | null; map: CorvaneMap },
): Promise<DirectionsStop> {
  if (!value || isNamedEmpty(value)) return { name: '' }
  if (isStop(value)) {
    const { name, feature, extent } = value
    const place = await onMap(feature!, map)
    return { name: isWaypoint(value) ? waypointName : String(name), feature: place, extent }
  }
  if (value instanceof Graphic) {
    const { Name: name, isWaypoint: isOnTheWay } = value.attributes
    if (name || isOnTheWay)
      return { name: isOnTheWay ? waypointName : String(name), feature: await onMap(value, map) }
  }
  if (!search) throw new Error(texts.locatorUndefined)
  if (isCandidate(value)) return stopOf(search._hydrateResult(value), value.address)
  if (typeof value === 'string' || 'name' in value)
    return findText(typeof value === 'string' ? value : String(value.name), search)
  return nameFeature(await onMap(graphicOf(value), map), { search, map })
}

async function findText(text: string, search: Search): Promise<DirectionsStop> {
  const answers = await ask(search, { text })
  const [found] = answers.flatMap(({ results }) => results)
  if (found) return stopOf(found, text)
  const hasFailed = answers.some(({ error }) => error)
  throw new Error((hasFailed ? texts.locatorNoAnswer : texts.unknownStop).replace('<name>', () => text))
}

/** Names a location without moving it. Never rejects, because without an address the coordinates are the name. */
async function nameFeature(
  feature: Graphic,
  { search, map }: { search: Search; map: CorvaneMap },
): Promise<DirectionsStop> {
  const place = feature.geometry as Point | null
  if (!place) return { name: unlocatedStop, feature }
  const distance = metresBeside(place, reach * map.getResolution())
  const answers = await ask(search, { geometry: place }, distance)
  const [first] = answers.filter(({ results }) => results.length)
  const found = first?.source.featureLayer ? nearest(first.results, place) : first?.results[0]
  const name = found && nameOf(found)
  return { name: name || coordinatesOf(place), feature: new Graphic(place, null, found?.feature?.attributes) }
}

interface Answered {
  source: SearchSource
  results: SearchResult[]
  error?: Error
}

/** Searches all active sources. The results are in the order of the sources. */
async function ask(search: Search, request: SearchRequest, distance?: number): Promise<Answered[]> {
  const { sources, activeSourceIndex: active } = search
  const indexes = active === 'all' ? [...sources.keys()] : [active]
  if (distance)
    for (const source of indexes.flatMap((index) => sources[index] ?? []))
      if (source.featureLayer) source.searchQueryParams = { ...source.searchQueryParams, distance }
  const asks = indexes.map((index) => (signal: AbortSignal) => search._search({ ...request, index }, signal))
  const outcomes = await askAll(asks, request.text ? patience : patienceForNames)
  return outcomes.map((outcome, i) => ({
    source: sources[indexes[i]!]!,
    ...(outcome instanceof Error ? { results: [], error: outcome } : { results: outcome ?? [] }),
  }))
}

function stopOf(result: SearchResult, asked: unknown): DirectionsStop {
  const place = representativePoint(result.feature?.geometry ?? null)
  if (!place) throw new Error(texts.locator)
  const feature = new Graphic(place, null, { ...result.feature!.attributes })
  return { name: nameOf(result) || String(asked), feature, extent: result.extent }
}

/** Converts a selected search result to a stop. */
export function stopOfResult(result: SearchResult): DirectionsStop {
  return stopOf(result, '')
}

/** The name of a result, or its address if the name has only the commas of a template without values. */
function nameOf({ name, feature }: SearchResult): string {
  if (name.replace(/[\s,]/g, '')) return name
  const { Match_addr: match, Addr_type: type, City: city } = feature?.attributes ?? {}
  if (!match) return ''
  const isInTown = type !== 'POI' || !city || String(match).includes(String(city))
  return isInTown ? String(match) : `${match}, ${city}`
}

function nearest(results: SearchResult[], to: Point): SearchResult | undefined {
  const far = (result: SearchResult) => {
    const place = representativePoint(result.feature?.geometry ?? null)
    return place ? geodesicDistance(to, place) : Number.POSITIVE_INFINITY
  }
  return results.toSorted((a, b) => far(a) - far(b))[0]
}

function metresBeside(place: Point, offset: number): number {
  return geodesicDistance(place, place.offset(offset, 0)) || 500
}

/** Longitude and latitude as text. */
function coordinatesOf(place: Point): string {
  try {
    const { x, y } = project(place, { wkid: 4326 })
    return `${x.toFixed(6)} ${y.toFixed(6)}`
  } catch {
    return unlocatedStop
  }
}

function graphicOf(value: Graphic | Point | [number, number]): Graphic {
  if (value instanceof Graphic) return value
  return new Graphic(Array.isArray(value) ? new Point(value, { wkid: 4326 }) : value)
}

/** A copy of a feature as a single point in the map's coordinate system. */
async function onMap({ geometry, attributes }: Graphic, map: CorvaneMap): Promise<Graphic> {
  const place = representativePoint(geometry)
  const reference = map.spatialReference
  const isThere = !place || place.spatialReference.equals(reference)
  const shown = isThere
    ? place
    : await whenProjectable([place.spatialReference, reference], () => project(place, reference))
  return new Graphic(shown, null, { ...attributes })
}

function isNamedEmpty(value: object | string): boolean {
  return typeof value === 'object' && 'name' in value && !value.name && !('location' in value)
}

function isStop(value: object | string): value is DirectionsStop {
  return typeof value === 'object' && 'feature' in value && !!value.feature && 'name' in value && !!value.name
}

function isCandidate(value: object | string): value is AddressCandidate {
  return typeof value === 'object' && 'address' in value && 'location' in value
}
