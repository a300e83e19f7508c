import type { Neighbor } from './KdTree'

/**
 * Interpolates a value. Each known value is weighted by the inverse of its squared distance (Shepard, "A
 * Two-Dimensional Interpolation Function for Irregularly-Spaced Data", 1968).
 */
export default function interpolate(neighbors: Neighbor[], values: number[]): number {
  const [nearest] = neighbors
  if (nearest.distance < 1e-3) return values[nearest.index]
  let [sum, totalWeight] = [0, 0]
  for (const { index, distance } of neighbors) {
    const weight = distance ** -2
    sum += weight * values[index]
    totalWeight += weight
  }
  return sum / totalWeight
}
