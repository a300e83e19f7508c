import type Extent from '../../geometry/Extent'
import type Graphic from '../../graphic'

/**
 * A stop of a route. With a `feature`, it has been located. With only a `name`, it was typed. Otherwise, it is empty.
 */
export interface DirectionsStop {
  name: string
  feature?: Graphic | null
  /** The extent that shows all of it. */
  extent?: Extent | null
}

/** A stop in the list. Its key stays the same when its text, location, or position changes. */
export interface ListedStop extends DirectionsStop {
  readonly key: number
}

export type Stops = readonly ListedStop[]

/** A stop in the route service's response. Its attributes say whether it was reached. */
export interface SolvedStop {
  key: number
  feature: Graphic
}

/** The name of all waypoints, which only determine where the route goes. */
export const waypointName = 'DWWP'

let lastKey = 0

export function withKey(stop: DirectionsStop = { name: '' }): ListedStop {
  return { ...stop, key: ++lastKey }
}

export function isWaypoint(stop: DirectionsStop | undefined): boolean {
  return !!stop?.feature?.attributes['isWaypoint']
}

export function isEmpty({ name, feature }: DirectionsStop): boolean {
  return !name && !feature
}

/** A status from 1 to 5 says why the route service didn't reach the stop. */
export function isReached({ feature }: DirectionsStop): boolean {
  const status = Number(feature?.attributes['Status'] ?? 0)
  return !(status > 0 && status < 6)
}

/** The number of stops that count for a route. */
export function countStops(stops: Stops): number {
  return stops.filter((stop) => !isEmpty(stop) && !isWaypoint(stop)).length
}

export function indexOf(stops: Stops, key: number): number {
  return stops.findIndex((stop) => stop.key === key)
}

/** Adds empty stops at the end until there are at least this many. */
export function padStops(stops: Stops, minCount: number): Stops {
  const missingCount = Math.max(0, minCount - stops.length)
  return missingCount ? [...stops, ...Array.from({ length: missingCount }, () => withKey())] : stops
}

export function insertStops(stops: Stops, index: number, ...newStops: DirectionsStop[]): Stops {
  return stops.toSpliced(index, 0, ...newStops.map(withKey))
}

/** Fills the first empty stop, or the one at an index. If there is none, inserts a new stop there or at the end. */
export function addStop(stops: Stops, stop: DirectionsStop, index?: number): Stops {
  const targetIndex = index === undefined ? stops.findIndex(isEmpty) : index
  const target = stops[targetIndex]
  if (target && isEmpty(target) && !isWaypoint(stop)) return replaceStop(stops, target.key, stop)
  return insertStops(stops, index ?? stops.length, stop)
}

export function replaceStop(stops: Stops, key: number, stop: DirectionsStop): Stops {
  return stops.map((old) => (old.key === key ? { ...stop, key } : old))
}

/** Removes a stop and the waypoints on both sides of it, or only a waypoint. */
export function removeStop(stops: Stops, index: number, keepsWaypoints = isWaypoint(stops[index])): Stops {
  const obsolete = new Set([stops[index], ...(keepsWaypoints ? [] : findAdjacentWaypoints(stops, index))])
  return stops.filter((stop) => !obsolete.has(stop))
}

export function withoutWaypoints(stops: Stops): Stops {
  return stops.filter((stop) => !isWaypoint(stop))
}

/** Removes empty stops, the last ones first, but leaves at least `minCount`. */
export function withoutEmpty(stops: Stops, minCount: number): Stops {
  const remaining = [...stops]
  for (let i = remaining.length - 1; i >= 0 && remaining.length > minCount; i--)
    if (isEmpty(remaining[i]!)) remaining.splice(i, 1)
  return remaining
}

/**
 * The waypoints that no longer make sense when a stop is removed or moved: those on both sides of its old position, and
 * those beyond its new one in the direction of the move.
 */
export function findAdjacentWaypoints(stops: Stops, from: number, to?: number): ListedStop[] {
  const collectWaypoints = (start: number, step: 1 | -1) => {
    const waypoints: ListedStop[] = []
    for (let i = start + step; isWaypoint(stops[i]); i += step) waypoints.push(stops[i]!)
    return waypoints
  }
  const adjacent = [...collectWaypoints(from, -1), ...collectWaypoints(from, 1)]
  return to === undefined
    ? adjacent
    : [...new Set([...adjacent, ...collectWaypoints(to, to > from ? 1 : -1)])]
}

export function moveStop(stops: Stops, from: number, to: number): Stops {
  const obsolete = findAdjacentWaypoints(stops, from, to)
  return stops
    .toSpliced(from, 1)
    .toSpliced(to, 0, stops[from]!)
    .filter((stop) => !obsolete.includes(stop))
}

/**
 * Adopts the order of the route service's response, and what it says about each stop. Other stops keep their positions.
 */
export function applySolvedStops(stops: Stops, solvedStops: readonly SolvedStop[]): Stops {
  const matching = solvedStops.filter(({ key }) => indexOf(stops, key) >= 0)
  const keys = new Set(matching.map(({ key }) => key))
  const remaining = matching.values()
  return stops.map((stop) => {
    if (!keys.has(stop.key)) return stop
    const { key, feature } = remaining.next().value!
    return { ...stops[indexOf(stops, key)]!, feature }
  })
}

const digitAlphabets = ['1234567890', '0123456789']

/**
 * The label on a stop's marker: 1, 2, 3, or with an alphabet A to Z, AA to ZZ, and so on. Waypoints don't count. An
 * index past the end gives the label of the next stop.
 */
export function getLabelAt(stops: Stops, index: number, alphabet: string | readonly string[]): string {
  const letters = typeof alphabet === 'string' ? alphabet : alphabet.join('')
  if (index < 0 || !letters) return ''
  const precedingCount = stops.slice(0, index).filter((stop) => !isWaypoint(stop)).length
  return digitAlphabets.includes(letters) ? String(precedingCount + 1) : toLetters(precedingCount, letters)
}

function toLetters(number: number, letters: string): string {
  const quotient = Math.floor(number / letters.length)
  return (quotient ? toLetters(quotient - 1, letters) : '') + letters[number % letters.length]
}
