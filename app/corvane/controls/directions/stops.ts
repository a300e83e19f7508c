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

export function listed(stop: DirectionsStop = { name: '' }): ListedStop {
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
export function countOf(stops: Stops): number {
  return stops.filter((stop) => !isEmpty(stop) && !isWaypoint(stop)).length
}

export function indexOf(stops: Stops, key: number): number {
  return stops.findIndex((stop) => stop.key === key)
}

/** Adds empty stops at the end until there are at least this many. */
export function refilled(stops: Stops, least: number): Stops {
  const missing = Math.max(0, least - stops.length)
  return missing ? [...stops, ...Array.from({ length: missing }, () => listed())] : stops
}

export function inserted(stops: Stops, at: number, ...added: DirectionsStop[]): Stops {
  return stops.toSpliced(at, 0, ...added.map(listed))
}

/** Fills the first empty stop, or the one at an index. If there is none, inserts a new stop there or at the end. */
export function added(stops: Stops, stop: DirectionsStop, at?: number): Stops {
  const empty = at === undefined ? stops.findIndex(isEmpty) : at
  const place = stops[empty]
  if (place && isEmpty(place) && !isWaypoint(stop)) return changed(stops, place.key, stop)
  return inserted(stops, at ?? stops.length, stop)
}

export function changed(stops: Stops, key: number, stop: DirectionsStop): Stops {
  return stops.map((old) => (old.key === key ? { ...stop, key } : old))
}

/** Removes a stop and the waypoints on both sides of it, or only a waypoint. */
export function removed(stops: Stops, index: number, isAlone = isWaypoint(stops[index])): Stops {
  const gone = new Set([stops[index], ...(isAlone ? [] : waypointsBeside(stops, index))])
  return stops.filter((stop) => !gone.has(stop))
}

export function withoutWaypoints(stops: Stops): Stops {
  return stops.filter((stop) => !isWaypoint(stop))
}

/** Removes empty stops, the last ones first, but leaves at least `least` stops. */
export function withoutEmpty(stops: Stops, least: number): Stops {
  const kept = [...stops]
  for (let i = kept.length - 1; i >= 0 && kept.length > least; i--) if (isEmpty(kept[i]!)) kept.splice(i, 1)
  return kept
}

/**
 * The waypoints that no longer make sense when a stop is removed or moved: those on both sides of its old position, and
 * those beyond its new one in the direction of the move.
 */
export function waypointsBeside(stops: Stops, from: number, to?: number): ListedStop[] {
  const run = (start: number, step: 1 | -1) => {
    const found: ListedStop[] = []
    for (let i = start + step; isWaypoint(stops[i]); i += step) found.push(stops[i]!)
    return found
  }
  const beside = [...run(from, -1), ...run(from, 1)]
  return to === undefined ? beside : [...new Set([...beside, ...run(to, to > from ? 1 : -1)])]
}

export function moved(stops: Stops, from: number, to: number): Stops {
  const gone = waypointsBeside(stops, from, to)
  return stops
    .toSpliced(from, 1)
    .toSpliced(to, 0, stops[from]!)
    .filter((stop) => !gone.includes(stop))
}

/**
 * Adopts the order of the route service's response, and what it says about each stop. Other stops keep their positions.
 */
export function solved(stops: Stops, answers: readonly SolvedStop[]): Stops {
  const known = answers.filter(({ key }) => indexOf(stops, key) >= 0)
  const keys = new Set(known.map(({ key }) => key))
  const next = known.values()
  return stops.map((stop) => {
    if (!keys.has(stop.key)) return stop
    const { key, feature } = next.next().value!
    return { ...stops[indexOf(stops, key)]!, feature }
  })
}

const digits = ['1234567890', '0123456789']

/**
 * The label on a stop's marker: 1, 2, 3, or with an alphabet A to Z, AA to ZZ, and so on. Waypoints don't count. An
 * index past the end gives the label of the next stop.
 */
export function labelAt(stops: Stops, index: number, alphabet: string | readonly string[]): string {
  const letters = typeof alphabet === 'string' ? alphabet : alphabet.join('')
  if (index < 0 || !letters) return ''
  const before = stops.slice(0, index).filter((stop) => !isWaypoint(stop)).length
  return digits.includes(letters) ? String(before + 1) : inLetters(before, letters)
}

function inLetters(number: number, letters: string): string {
  const rest = Math.floor(number / letters.length)
  return (rest ? inLetters(rest - 1, letters) : '') + letters[number % letters.length]
}
