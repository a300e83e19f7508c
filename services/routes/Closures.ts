import addTo from '../addTo'
import { isInside } from '../geometry/json'
import type Network from './Network'
import type { Point, Spot } from './Network'

/** What closes streets: a point, lines across them, or the areas within rings. */
export type Barrier = { point: Point } | { paths: Point[][] } | { rings: Point[][] }

/** The maximum distance from a point barrier to its street, in meters. */
const maxDistance = 50

/** The closed parts of the streets. */
export default class Closures {
  #closed = new Map<number, [from: number, to: number][]>()

  constructor(
    private network: Network,
    barriers: Barrier[],
  ) {
    for (const barrier of barriers) {
      if ('point' in barrier) this.#closeAtPoint(barrier.point)
      else if ('paths' in barrier) this.#closeCrossed(barrier.paths)
      else this.#closeWithin(barrier.rings)
    }
  }

  /** Whether a way is open from one position on it to another. */
  isOpen(way: number, from: number, to: number): boolean {
    return !this.#closed.get(way)?.some((closed) => closed[0] <= to && closed[1] >= from)
  }

  #close({ way, fraction }: Spot, end = fraction) {
    addTo(this.#closed, way, [fraction, end])
  }

  #closeAtPoint(point: Point) {
    const found = this.network.findNearest(point, () => true)
    if (found && found.distance <= maxDistance) for (const spot of found.spots) this.#close(spot)
  }

  #closeCrossed(paths: Point[][]) {
    for (const { id: way } of this.network.ways)
      for (const fraction of this.#findCrossings(way, paths)) this.#close({ way, fraction })
  }

  #closeWithin(rings: Point[][]) {
    const closedRings = rings.map((ring) => [...ring, ring[0]])
    for (const { id: way } of this.network.ways) {
      const fractions = [0, ...this.#findCrossings(way, closedRings).sort((a, b) => a - b), 1]
      for (let index = 1; index < fractions.length; index++) {
        const [fraction, end] = [fractions[index - 1], fractions[index]]
        const midpoint = this.network.positionOf({ way, fraction: (fraction + end) / 2 })
        // A point in a hole is inside two rings.
        if (closedRings.filter((ring) => isInside(midpoint, ring)).length % 2)
          this.#close({ way, fraction }, end)
      }
    }
  }

  /** Where lines cross a way. */
  #findCrossings(way: number, paths: Point[][]): number[] {
    const [[x, y], [endX, endY]] = this.network.endsOf(way)
    const [dx, dy] = [endX - x, endY - y]
    const found: number[] = []
    for (const path of paths) {
      for (let index = 1; index < path.length; index++) {
        const [[ax, ay], [bx, by]] = [path[index - 1], path[index]]
        // The signs show which side of the way each end of the segment is on.
        const [before, after] = [dx * (ay - y) - dy * (ax - x), dx * (by - y) - dy * (bx - x)]
        if (before > 0 === after > 0) continue
        const ratio = before / (before - after)
        const [meetX, meetY] = [ax + (bx - ax) * ratio, ay + (by - ay) * ratio]
        const fraction = ((meetX - x) * dx + (meetY - y) * dy) / (dx * dx + dy * dy)
        if (fraction >= 0 && fraction <= 1) found.push(fraction)
      }
    }
    return found
  }
}
