type Point = number[]

/** Whether a side is to the right of a point, at the same height. */
export function isLeftOfSide(point: Point, from: Point, to: Point): boolean {
  const [y, ay, by] = [point[1]!, from[1]!, to[1]!]
  return ay > y !== by > y && point[0]! < ((to[0]! - from[0]!) * (y - ay)) / (by - ay) + from[0]!
}

/**
 * Negative for clockwise rings. Coordinates are relative to the first corner, because far from the origin, their
 * products would lose the small differences.
 */
export function signedArea(ring: Point[]): number {
  let sum = 0
  const [ox = 0, oy = 0] = ring[0] ?? []
  for (let i = 0, j = ring.length - 1; i < ring.length; j = i++)
    sum += (ring[j]![0]! - ox) * (ring[i]![1]! - oy) - (ring[i]![0]! - ox) * (ring[j]![1]! - oy)
  return sum / 2
}
