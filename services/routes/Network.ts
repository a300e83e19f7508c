import { createStreets, type Street, toDegrees } from '../database/town'
import { toWebMercator } from '../database/wkb'

/** In web Mercator, like the geometries in the tables. */
export type Point = [x: number, y: number]

/** A street between two crossings, in one direction. The opposite direction is a separate way. */
export interface Way {
  /** Its index in the list. */
  id: number
  street: Street
  from: number
  to: number
  meters: number
  /** Degrees clockwise from the north. */
  heading: number
  /** The same street in the opposite direction. */
  reverse: number
  /** Whether it leads against a one-way street. */
  isAgainstOneWay: boolean
}

/** A position on a way, from 0 at its beginning to 1 at its end. */
export interface Spot {
  way: number
  fraction: number
}

export interface NearestPoint {
  /** The positions on all ways that lead through this point. */
  spots: Spot[]
  position: Point
  /** Meters from the point that was searched for. */
  distance: number
}

/** Positions within this many meters of a crossing count as the crossing itself. */
const crossingRadius = 1

/** The streets of the sample town: crossings, and the ways between them. */
export default class Network {
  readonly crossings: Point[] = []
  readonly ways: Way[] = []
  /** The ways that start at each crossing. */
  readonly outgoing: number[][] = []
  /** Meters per unit of web Mercator in this town. */
  readonly metersPerUnit: number

  constructor(allStreets = createStreets()) {
    const crossingsByKey = new Map<string, number>()
    for (const street of allStreets) {
      const { from, to, oneWay } = street
      const pointAt = (fraction: number) =>
        [0, 1].map((axis) => from[axis] + (to[axis] - from[axis]) * fraction)
      const crossingFractions = allStreets
        .map((other) => crossingFraction(street, other))
        .filter((fraction) => fraction !== undefined)
      const fractions = [...new Set([0, ...crossingFractions, 1])].sort((a, b) => a - b)
      let previous: { crossing: number; fraction: number } | undefined
      for (const fraction of fractions) {
        const [east, north] = pointAt(fraction)
        const key = `${Math.round(east)},${Math.round(north)}`
        let crossing = crossingsByKey.get(key)
        if (crossing === undefined) {
          crossing = this.crossings.push(toWebMercator(toDegrees(east, north)) as Point) - 1
          crossingsByKey.set(key, crossing)
          this.outgoing.push([])
        }
        if (previous && previous.crossing !== crossing) {
          const meters = (fraction - previous.fraction) * Math.hypot(to[0] - from[0], to[1] - from[1])
          const heading = (Math.atan2(to[0] - from[0], to[1] - from[1]) * 180) / Math.PI
          const id = this.ways.length
          const common = { street, meters }
          this.#add(
            { ...common, id, reverse: id + 1, from: previous.crossing, to: crossing },
            heading,
            oneWay === 'backward',
          )
          this.#add(
            { ...common, id: id + 1, reverse: id, from: crossing, to: previous.crossing },
            heading + 180,
            oneWay === 'forward',
          )
        }
        previous = { crossing, fraction }
      }
    }
    const [{ from, to, meters }] = this.ways
    this.metersPerUnit = meters / distanceOf(this.crossings[from], this.crossings[to])
  }

  #add(way: Omit<Way, 'heading' | 'isAgainstOneWay'>, heading: number, isAgainstOneWay: boolean) {
    this.ways.push({ ...way, heading: (heading + 360) % 360, isAgainstOneWay })
    this.outgoing[way.from].push(way.id)
  }

  positionOf({ way, fraction }: Spot): Point {
    const [from, to] = this.endsOf(way)
    return [from[0] + (to[0] - from[0]) * fraction, from[1] + (to[1] - from[1]) * fraction]
  }

  endsOf(way: number): [from: Point, to: Point] {
    const { from, to } = this.ways[way]
    return [this.crossings[from], this.crossings[to]]
  }

  /** Finds the nearest position on a street that is open. */
  findNearest(point: Point, isOpen: (spot: Spot) => boolean): NearestPoint | undefined {
    // No street is near infinite coordinates, and searching for a route to them would never end.
    if (!point.every(Number.isFinite)) return
    let nearest: { spot: Spot; distance: number } | undefined
    for (const { id, reverse, from, meters } of this.ways) {
      if (reverse < id) continue
      // Skip ways that are obviously too far away.
      const begin = this.crossings[from]
      const [dx, dy] = [begin[0] - point[0], begin[1] - point[1]]
      const searchRadius = nearest && nearest.distance + meters / this.metersPerUnit + crossingRadius
      if (searchRadius && dx * dx + dy * dy > searchRadius * searchRadius) continue
      const spot = { way: id, fraction: nearestFraction(point, ...this.endsOf(id)) }
      const distance = distanceOf(point, this.positionOf(spot))
      if (nearest && distance >= nearest.distance) continue
      if (isOpen(spot) || isOpen(this.opposite(spot))) nearest = { spot, distance }
    }
    if (!nearest) return
    const { spot, distance } = nearest
    const position = this.positionOf(spot)
    return {
      spots: this.#spotsAtPoint(spot).filter(isOpen),
      position,
      distance: distance * this.metersPerUnit,
    }
  }

  opposite({ way, fraction }: Spot): Spot {
    return { way: this.ways[way].reverse, fraction: 1 - fraction }
  }

  /**
   * All positions at the same point. At a crossing, these are the ends of all ways that arrive and the beginnings of
   * all that leave.
   */
  #spotsAtPoint(spot: Spot): Spot[] {
    const { meters, from, to } = this.ways[spot.way]
    const crossing =
      spot.fraction * meters < crossingRadius
        ? from
        : (1 - spot.fraction) * meters < crossingRadius
          ? to
          : undefined
    if (crossing === undefined) return [spot, this.opposite(spot)]
    return this.outgoing[crossing].flatMap((way) => [
      { way, fraction: 0 },
      { way: this.ways[way].reverse, fraction: 1 },
    ])
  }
}

/** The position on the first street where the second one crosses it. */
function crossingFraction({ from, to }: Street, other: Street): number | undefined {
  const [ax, ay] = [to[0] - from[0], to[1] - from[1]]
  const [bx, by] = [other.to[0] - other.from[0], other.to[1] - other.from[1]]
  const determinant = ax * by - ay * bx
  if (!determinant) return
  const [x, y] = [other.from[0] - from[0], other.from[1] - from[1]]
  const [fraction, otherFraction] = [(x * by - y * bx) / determinant, (x * ay - y * ax) / determinant]
  return fraction >= 0 && fraction <= 1 && otherFraction >= 0 && otherFraction <= 1 ? fraction : undefined
}

export function distanceOf([ax, ay]: Point, [bx, by]: Point): number {
  return Math.hypot(bx - ax, by - ay)
}

function nearestFraction([x, y]: Point, [ax, ay]: Point, [bx, by]: Point): number {
  const fraction = ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / ((bx - ax) ** 2 + (by - ay) ** 2)
  return Math.max(0, Math.min(1, fraction))
}
