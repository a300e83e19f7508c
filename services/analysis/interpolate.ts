import type { Neighbor } from './KdTree'

/**
 * Interpolates a value. Each known value is weighted by the inverse of its squared distance (Shepard, "A
 * Two-Dimensional Interpolation Function for Irregularly-Spaced Data", 1968).
 */
export default function interpolate(neighbors: Neighbor[], values: number[]): number {
  // The same location can have several measurements.
  const measured = neighbors.filter(({ distance }) => distance < 1e-3)
  if (measured.length) return measured.reduce((sum, { index }) => sum + values[index], 0) / measured.length
  let [sum, totalWeight] = [0, 0]
  for (const { index, distance } of neighbors) {
    const weight = distance ** -2
    sum += weight * values[index]
    totalWeight += weight
  }
  return sum / totalWeight
}
