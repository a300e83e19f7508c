export interface Near {
  index: number
  /** Meters, straight through the earth. Sorting by them gives the same order as distances on the ground. */
  distance: number
}

const radius = 6_371_008.8

export type Position = readonly [longitude: number, latitude: number]

/** Finds the nearest of many places on the earth, with a k-d tree in three dimensions. */
export default class Nearness {
  readonly #points: number[][]
  readonly #order: Uint32Array

  constructor(positions: Position[]) {
    this.#points = positions.map(inSpace)
    this.#order = Uint32Array.from(positions.keys())
    this.#divide(0, positions.length, 0)
  }

  /** The nearest places, closest first. If `place` is one of them, it is included. */
  nearest(place: Position, most: number, farthest = Number.POSITIVE_INFINITY): Near[] {
    const found: Near[] = []
    this.#search(inSpace(place), 0, this.#order.length, 0, (index, distance) => {
      if (distance > farthest) return farthest
      let at = found.length
      while (at && found[at - 1].distance > distance) at--
      if (at < most) found.splice(at, 0, { index, distance })
      if (found.length > most) found.pop()
      return found.length < most ? farthest : found[most - 1].distance
    })
    return found
  }

  /** The indexes of all places within a distance, in no particular order. */
  within(place: Position, distance: number): number[] {
    const found: number[] = []
    this.#search(inSpace(place), 0, this.#order.length, 0, (index, itsDistance) => {
      if (itsDistance <= distance) found.push(index)
      return distance
    })
    return found
  }

  #divide(begin: number, end: number, axis: number) {
    if (end - begin < 2) return
    this.#order.subarray(begin, end).sort((a, b) => this.#points[a][axis] - this.#points[b][axis])
    const middle = (begin + end) >> 1
    this.#divide(begin, middle, (axis + 1) % 3)
    this.#divide(middle + 1, end, (axis + 1) % 3)
  }

  /** `take` gets each place that is checked, and returns how far it is still worth searching. */
  #search(
    place: number[],
    begin: number,
    end: number,
    axis: number,
    take: (index: number, distance: number) => number,
  ): number {
    if (begin >= end) return Number.POSITIVE_INFINITY
    const middle = (begin + end) >> 1
    const index = this.#order[middle]
    const point = this.#points[index]
    const distance = Math.hypot(point[0] - place[0], point[1] - place[1], point[2] - place[2])
    let reach = take(index, distance)
    const before = place[axis] - point[axis]
    const next = (axis + 1) % 3
    const halves = [
      [begin, middle],
      [middle + 1, end],
    ]
    const [near, far] = before < 0 ? halves : halves.toReversed()
    reach = Math.min(reach, this.#search(place, near[0], near[1], next, take))
    if (Math.abs(before) > reach) return reach
    return Math.min(reach, this.#search(place, far[0], far[1], next, take))
  }
}

function inSpace([longitude, latitude]: Position): number[] {
  const [east, north] = [(longitude * Math.PI) / 180, (latitude * Math.PI) / 180]
  const [flat, height] = [radius * Math.cos(north), radius * Math.sin(north)]
  return [flat * Math.cos(east), flat * Math.sin(east), height]
}
