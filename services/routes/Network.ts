import { place, type Street, streets } from '../database/town'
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
  metres: number
  /** Degrees clockwise from the north. */
  heading: number
  /** The same street in the opposite direction. */
  back: number
  /** Whether it leads against a one-way street. */
  isAgainst: boolean
}

/** A position on a way, from 0 at its beginning to 1 at its end. */
export interface Spot {
  way: number
  part: number
}

export interface Found {
  /** The positions on all ways that lead through this point. */
  spots: Spot[]
  at: Point
  /** Meters from the point that was searched for. */
  distance: number
}

/** Positions within this many meters of a crossing count as the crossing itself. */
const crossingSize = 1

/** The streets of the sample town: crossings, and the ways between them. */
export default class Network {
  readonly crossings: Point[] = []
  readonly ways: Way[] = []
  /** The ways that start at each crossing. */
  readonly leaving: number[][] = []
  /** Meters per unit of web Mercator in this town. */
  readonly scale: number

  constructor(all = streets()) {
    const crossingAt = new Map<string, number>()
    for (const street of all) {
      const { from, to, oneWay } = street
      const between = (part: number) => [0, 1].map((axis) => from[axis] + (to[axis] - from[axis]) * part)
      const parts = all.map((other) => meeting(street, other)).filter((part) => part !== undefined)
      const stations = [...new Set([0, ...parts, 1])].sort((a, b) => a - b)
      let last: { crossing: number; part: number } | undefined
      for (const part of stations) {
        const [east, north] = between(part)
        const key = `${Math.round(east)},${Math.round(north)}`
        let crossing = crossingAt.get(key)
        if (crossing === undefined) {
          crossing = this.crossings.push(toWebMercator(place(east, north)) as Point) - 1
          crossingAt.set(key, crossing)
          this.leaving.push([])
        }
        if (last && last.crossing !== crossing) {
          const metres = (part - last.part) * Math.hypot(to[0] - from[0], to[1] - from[1])
          const heading = (Math.atan2(to[0] - from[0], to[1] - from[1]) * 180) / Math.PI
          const id = this.ways.length
          const ends = { street, metres }
          this.#add(
            { ...ends, id, back: id + 1, from: last.crossing, to: crossing },
            heading,
            oneWay === 'backward',
          )
          this.#add(
            { ...ends, id: id + 1, back: id, from: crossing, to: last.crossing },
            heading + 180,
            oneWay === 'forward',
          )
        }
        last = { crossing, part }
      }
    }
    const [{ from, to, metres }] = this.ways
    this.scale = metres / distanceOf(this.crossings[from], this.crossings[to])
  }

  #add(way: Omit<Way, 'heading' | 'isAgainst'>, heading: number, isAgainst: boolean) {
    this.ways.push({ ...way, heading: (heading + 360) % 360, isAgainst })
    this.leaving[way.from].push(way.id)
  }

  positionOf({ way, part }: Spot): Point {
    const [from, to] = this.endsOf(way)
    return [from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part]
  }

  endsOf(way: number): [from: Point, to: Point] {
    const { from, to } = this.ways[way]
    return [this.crossings[from], this.crossings[to]]
  }

  /** Finds the nearest position on a street that is open. */
  find(point: Point, isOpen: (spot: Spot) => boolean): Found | undefined {
    // No way leads to infinite coordinates, and the search for one would never end.
    if (!point.every(Number.isFinite)) return
    let nearest: { spot: Spot; distance: number } | undefined
    for (const { id, back, from, metres } of this.ways) {
      if (back < id) continue
      // Skip ways that are obviously too far away.
      const begin = this.crossings[from]
      const [dx, dy] = [begin[0] - point[0], begin[1] - point[1]]
      const reach = nearest && nearest.distance + metres / this.scale + crossingSize
      if (reach && dx * dx + dy * dy > reach * reach) continue
      const spot = { way: id, part: nearestPart(point, ...this.endsOf(id)) }
      const distance = distanceOf(point, this.positionOf(spot))
      if (nearest && distance >= nearest.distance) continue
      if (isOpen(spot) || isOpen(this.opposite(spot))) nearest = { spot, distance }
    }
    if (!nearest) return
    const { spot, distance } = nearest
    const at = this.positionOf(spot)
    return { spots: this.#around(spot).filter(isOpen), at, distance: distance * this.scale }
  }

  opposite({ way, part }: Spot): Spot {
    return { way: this.ways[way].back, part: 1 - part }
  }

  /**
   * All positions at the same point. At a crossing, these are the ends of all ways that arrive and the beginnings of
   * all that leave.
   */
  #around(spot: Spot): Spot[] {
    const { metres, from, to } = this.ways[spot.way]
    const crossing =
      spot.part * metres < crossingSize ? from : (1 - spot.part) * metres < crossingSize ? to : undefined
    if (crossing === undefined) return [spot, this.opposite(spot)]
    return this.leaving[crossing].flatMap((way) => [
      { way, part: 0 },
      { way: this.ways[way].back, part: 1 },
    ])
  }
}

/** The position on the first street where the second one crosses it. */
function meeting({ from, to }: Street, other: Street): number | undefined {
  const [ax, ay] = [to[0] - from[0], to[1] - from[1]]
  const [bx, by] = [other.to[0] - other.from[0], other.to[1] - other.from[1]]
  const across = ax * by - ay * bx
  if (!across) return
  const [x, y] = [other.from[0] - from[0], other.from[1] - from[1]]
  const [here, there] = [(x * by - y * bx) / across, (x * ay - y * ax) / across]
  return here >= 0 && here <= 1 && there >= 0 && there <= 1 ? here : undefined
}

export function distanceOf([ax, ay]: Point, [bx, by]: Point): number {
  return Math.hypot(bx - ax, by - ay)
}

function nearestPart([x, y]: Point, [ax, ay]: Point, [bx, by]: Point): number {
  const part = ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / ((bx - ax) ** 2 + (by - ay) ** 2)
  return Math.max(0, Math.min(1, part))
}
