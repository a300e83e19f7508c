import { isLeftOfSide, signedArea } from 'rules/shapes/rings'
import type { Position } from './Geometry'

export { signedArea }

/** The centroid of the area without its holes. Null if there are no positions. */
export function centroidOf(rings: Position[][]): [number, number] | null {
  const origin = rings.find((ring) => ring.length)?.[0]
  if (!origin) return null
  const [ox, oy] = origin as [number, number]
  let [x, y, area] = [0, 0, 0]
  for (const ring of rings) {
    for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
      const [ax, ay, bx, by] = [ring[j]![0]! - ox, ring[j]![1]! - oy, ring[i]![0]! - ox, ring[i]![1]! - oy]
      const crossProduct = ax * by - bx * ay
      area += crossProduct
      x += (ax + bx) * crossProduct
      y += (ay + by) * crossProduct
    }
  }
  if (area) return [ox + x / (3 * area), oy + y / (3 * area)]
  const corners = rings.flat()
  const mean = (axis: 0 | 1) => corners.reduce((sum, corner) => sum + corner[axis]!, 0) / corners.length
  return [mean(0), mean(1)]
}

/** Whether a point is inside the area that the rings enclose. Rings inside others are holes. */
export function isInside(point: [number, number], rings: Position[][]): boolean {
  let isIn = false
  for (const ring of rings) {
    for (let i = 0, j = ring.length - 1; i < ring.length; j = i++)
      if (isLeftOfSide(point, ring[i]!, ring[j]!)) isIn = !isIn
  }
  return isIn
}

/** How often a ring runs counterclockwise around a point. */
export function windingNumber(point: [number, number], ring: Position[]): number {
  let count = 0
  for (let i = 0, j = ring.length - 1; i < ring.length; j = i++)
    if (isLeftOfSide(point, ring[i]!, ring[j]!)) count += ring[i]![1]! > ring[j]![1]! ? 1 : -1
  return count
}

/**
 * A point inside the area that represents it: the centroid of its largest part. If that is outside a concave shape, the
 * point moves sideways to where the area is widest.
 */
export function findInteriorPoint(rings: Position[][]): [number, number] | null {
  const sizeOf = (ring: Position[]) => Math.abs(signedArea(ring))
  const largest = rings.reduce((best, ring) => (sizeOf(ring) > sizeOf(best) ? ring : best), rings[0] ?? [])
  const centroid = centroidOf([largest])
  if (!centroid || isInside(centroid, rings)) return centroid
  const y = centroid[1]
  const edges = rings.flatMap((ring) => ring.map((to, i) => [ring.at(i - 1)!, to] as [number[], number[]]))
  const crossings = edges
    .filter(([[, ay], [, by]]) => ay! > y !== by! > y)
    .map(([[ax, ay], [bx, by]]) => ax! + ((y - ay!) / (by! - ay!)) * (bx! - ax!))
    .sort((a, b) => a - b)
  let [width, x] = [0, centroid[0]]
  for (let i = 1; i < crossings.length; i += 2) {
    const [from, to] = [crossings[i - 1]!, crossings[i]!]
    if (to - from > width) [width, x] = [to - from, (from + to) / 2]
  }
  return [x, y]
}

/**
 * The part of a ring on one side of a horizontal or vertical line: where the coordinate on `axis` is above `value` for
 * `side` 1, and below it for -1.
 */
export function clipRing(ring: Position[], axis: 0 | 1, value: number, side: 1 | -1): Position[] {
  const result: Position[] = []
  const isOnSide = (position: Position) => (position[axis]! - value) * side >= 0
  for (let i = 1; i < ring.length; i++) {
    const [from, to] = [ring[i - 1]!, ring[i]!]
    if (isOnSide(from)) result.push(from)
    if (isOnSide(from) !== isOnSide(to)) result.push(findCrossing(from, to, axis, value))
  }
  if (result.length) result.push(result[0]!)
  return result
}

/** The point where a side meets a horizontal or vertical line. */
export function findCrossing(from: Position, to: Position, axis: 0 | 1, value: number): Position {
  const fraction = (value - from[axis]!) / (to[axis]! - from[axis]!)
  const other = from[1 - axis]! + fraction * (to[1 - axis]! - from[1 - axis]!)
  return axis ? [other, value] : [value, other]
}
