import type { Grid } from './surface'

export interface WeightedPoint {
  /** Web Mercator coordinates. */
  x: number
  y: number
  weight: number
  /** How many times longer a distance is on the map than on the ground here. */
  stretch: number
}

/**
 * Adds the density around a point, per square meter. The point's weight is spread over a hill that ends at the radius,
 * by Silverman's quartic kernel ("Density Estimation for Statistics and Data Analysis", 1986, equation 4.5).
 */
export default function addKernel(
  values: Float64Array,
  grid: Grid,
  { x, y, weight, stretch }: WeightedPoint,
  radius: number,
) {
  const { west, south, cellSize, width, height } = grid
  const cellRadius = (radius * stretch) / cellSize
  const [column, row] = [(x - west) / cellSize - 0.5, (y - south) / cellSize - 0.5]
  const peak = (3 * weight) / (Math.PI * radius ** 2)
  for (let r = Math.max(0, Math.ceil(row - cellRadius)); r <= Math.min(height - 1, row + cellRadius); r++) {
    for (
      let c = Math.max(0, Math.ceil(column - cellRadius));
      c <= Math.min(width - 1, column + cellRadius);
      c++
    ) {
      const fraction = ((c - column) ** 2 + (r - row) ** 2) / cellRadius ** 2
      if (fraction < 1) values[r * width + c] += peak * (1 - fraction) ** 2
    }
  }
}

/** A radius that suits the number of points and their distances from the center, by Silverman's rule. */
export function defaultRadius(distances: number[]): number {
  const sorted = distances.toSorted((a, b) => a - b)
  const standardDistance = Math.sqrt(
    distances.reduce((sum, distance) => sum + distance ** 2, 0) / distances.length,
  )
  const median = sorted[sorted.length >> 1]
  return (
    0.9 *
    Math.min(standardDistance, Math.sqrt(1 / Math.log(2)) * median || standardDistance) *
    distances.length ** -0.2
  )
}
