import type { Near } from './Nearness'

/**
 * Interpolates a value. Each known value is weighted by the inverse of its squared distance (Shepard, "A
 * Two-Dimensional Interpolation Function for Irregularly-Spaced Data", 1968).
 */
export default function interpolate(near: Near[], values: number[]): number {
  const [first] = near
  if (first.distance < 1e-3) return values[first.index]
  let [sum, weights] = [0, 0]
  for (const { index, distance } of near) {
    const weight = distance ** -2
    sum += weight * values[index]
    weights += weight
  }
  return sum / weights
}
