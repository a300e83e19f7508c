import { place, type Street, streets } from '../database/town'
import { toWebMercator } from '../database/wkb'

/** In web Mercator, as the tables keep their geometries. */
export type Point = [x: number, y: number]

/** From a crossing to the next, in one of both directions: the other one is a way of its own. */
export interface Way {
  /** Its place in the list. */
  id: number
  street: Street
  from: number
  to: number
  metres: number
  /** Degrees clockwise from the north. */
  heading: number
  /** The way back. */
  back: number
  /** Whether cars may not go here. */
  isAgainst: boolean
}

/** Somewhere on a way: 0 is its beginning, 1 its end. */
export interface Spot {
  way: number
  part: number
}

export interface Found {
  /** Every way that leads through the place. */
  spots: Spot[]
  at: Point
  /** Metres from the point that was looked for. */
  distance: number
}

/** Nearer than this to a crossing means the crossing itself. */
const crossingSize = 1

/** The streets of the sample town: where they cross, and the ways between. */
export default class Network {
  readonly crossings: Point[] = []
  readonly ways: Way[] = []
  /** The ways that begin at each crossing. */
  readonly leaving: number[][] = []
  /** Metres of one unit of web Mercator, here. */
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

  /** The nearest place on a street, where anybody may be. */
  find(point: Point, isOpen: (spot: Spot) => boolean): Found | undefined {
    // From beyond all numbers there's no way, and the search for one would have no end.
    if (!point.every(Number.isFinite)) return
    let nearest: { spot: Spot; distance: number } | undefined
    for (const { id, back, from, metres } of this.ways) {
      if (back < id) continue
      // Most ways are too far away to look at closely.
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

  /** At a crossing, that is the end of each way that leads there, and the beginning of each that leaves. */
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

/** How far along the first street the second one meets it. */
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
