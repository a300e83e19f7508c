import type Extent from '../../geometry/Extent'
import type Graphic from '../../graphic'

/** Somewhere to pass by: found if it has a feature, typed if it has only a name, else still empty. */
export interface DirectionsStop {
  name: string
  feature?: Graphic | null
  /** What the map shows of it. */
  extent?: Extent | null
}

/** A stop of the list. Its key stays the same whatever becomes of its text, its place and its turn. */
export interface ListedStop extends DirectionsStop {
  readonly key: number
}

export type Stops = readonly ListedStop[]

/** How the route service found a stop again: one more turn in its order, or not reached. */
export interface SolvedStop {
  key: number
  feature: Graphic
}

/** The name of all points that only draw the route through them. */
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

/** 1 to 5 say why the route service did not get there. */
export function isReached({ feature }: DirectionsStop): boolean {
  const status = Number(feature?.attributes['Status'] ?? 0)
  return !(status > 0 && status < 6)
}

/** How many count for a route. */
export function countOf(stops: Stops): number {
  return stops.filter((stop) => !isEmpty(stop) && !isWaypoint(stop)).length
}

export function indexOf(stops: Stops, key: number): number {
  return stops.findIndex((stop) => stop.key === key)
}

/** Empty places at the end until there are so many. */
export function refilled(stops: Stops, least: number): Stops {
  const missing = Math.max(0, least - stops.length)
  return missing ? [...stops, ...Array.from({ length: missing }, () => listed())] : stops
}

export function inserted(stops: Stops, at: number, ...added: DirectionsStop[]): Stops {
  return stops.toSpliced(at, 0, ...added.map(listed))
}

/** Fills the first empty place, or the one at an index; where there is none, a new one opens there. */
export function added(stops: Stops, stop: DirectionsStop, at?: number): Stops {
  const empty = at === undefined ? stops.findIndex(isEmpty) : at
  const place = stops[empty]
  if (place && isEmpty(place) && !isWaypoint(stop)) return changed(stops, place.key, stop)
  return inserted(stops, at ?? stops.length, stop)
}

export function changed(stops: Stops, key: number, stop: DirectionsStop): Stops {
  return stops.map((old) => (old.key === key ? { ...stop, key } : old))
}

/** Without a stop and the waypoints that led to it and away from it; a waypoint goes alone. */
export function removed(stops: Stops, index: number, isAlone = isWaypoint(stops[index])): Stops {
  const gone = new Set([stops[index], ...(isAlone ? [] : waypointsBeside(stops, index))])
  return stops.filter((stop) => !gone.has(stop))
}

export function withoutWaypoints(stops: Stops): Stops {
  return stops.filter((stop) => !isWaypoint(stop))
}

/** The last empty places go first, and none of them where it would leave fewer than `least`. */
export function withoutEmpty(stops: Stops, least: number): Stops {
  const kept = [...stops]
  for (let i = kept.length - 1; i >= 0 && kept.length > least; i--) if (isEmpty(kept[i]!)) kept.splice(i, 1)
  return kept
}

/**
 * The waypoints that lose their sense when a stop leaves its place, and when it comes between others: those on both
 * sides of the old place, and those behind the new one in the direction of the move.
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

/** As the route service answers: in its order, each with what is known of it now. Others stay where they are. */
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
 * What stands on a stop's marker: 1, 2, 3, or with an alphabet A to Z, AA to ZZ and so on. Waypoints don't count. An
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
