export interface Neighbor {
  index: number
  /** Meters, straight through the earth. Sorting by them gives the same order as distances on the ground. */
  distance: number
}

const radius = 6_371_008.8

export type Position = readonly [longitude: number, latitude: number]

/** Finds the nearest of many points on the earth, with a k-d tree in three dimensions. */
export default class KdTree {
  readonly #points: number[][]
  readonly #order: Uint32Array

  constructor(positions: Position[]) {
    this.#points = positions.map(toCartesian)
    this.#order = Uint32Array.from(positions.keys())
    this.#divide(0, positions.length, 0)
  }

  /** The nearest points, closest first. If `position` is one of them, it is included. */
  nearest(position: Position, maxCount: number, maxDistance = Number.POSITIVE_INFINITY): Neighbor[] {
    const found: Neighbor[] = []
    this.#search(toCartesian(position), 0, this.#order.length, 0, (index, distance) => {
      if (distance > maxDistance) return maxDistance
      let slot = found.length
      while (slot && found[slot - 1].distance > distance) slot--
      if (slot < maxCount) found.splice(slot, 0, { index, distance })
      if (found.length > maxCount) found.pop()
      return found.length < maxCount ? maxDistance : found[maxCount - 1].distance
    })
    return found
  }

  /** The indexes of all points within a distance, in no particular order. */
  within(position: Position, distance: number): number[] {
    const found: number[] = []
    this.#search(toCartesian(position), 0, this.#order.length, 0, (index, pointDistance) => {
      if (pointDistance <= distance) found.push(index)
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

  /** `visit` gets each point that is checked, and returns how far it is still worth searching. */
  #search(
    target: number[],
    begin: number,
    end: number,
    axis: number,
    visit: (index: number, distance: number) => number,
  ): number {
    if (begin >= end) return Number.POSITIVE_INFINITY
    const middle = (begin + end) >> 1
    const index = this.#order[middle]
    const point = this.#points[index]
    const distance = Math.hypot(point[0] - target[0], point[1] - target[1], point[2] - target[2])
    let maxDistance = visit(index, distance)
    const offset = target[axis] - point[axis]
    const next = (axis + 1) % 3
    const halves = [
      [begin, middle],
      [middle + 1, end],
    ]
    const [near, far] = offset < 0 ? halves : halves.toReversed()
    maxDistance = Math.min(maxDistance, this.#search(target, near[0], near[1], next, visit))
    if (Math.abs(offset) > maxDistance) return maxDistance
    return Math.min(maxDistance, this.#search(target, far[0], far[1], next, visit))
  }
}

function toCartesian([longitude, latitude]: Position): number[] {
  const [longitudeRadians, latitudeRadians] = [(longitude * Math.PI) / 180, (latitude * Math.PI) / 180]
  const [axisDistance, height] = [radius * Math.cos(latitudeRadians), radius * Math.sin(latitudeRadians)]
  return [axisDistance * Math.cos(longitudeRadians), axisDistance * Math.sin(longitudeRadians), height]
}
