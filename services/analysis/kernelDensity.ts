import type { Grid } from './surface'

export interface Weighted {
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
export default function addHill(
  values: Float64Array,
  grid: Grid,
  { x, y, weight, stretch }: Weighted,
  radius: number,
) {
  const { west, south, cell, width, height } = grid
  const reach = (radius * stretch) / cell
  const [column, row] = [(x - west) / cell - 0.5, (y - south) / cell - 0.5]
  const top = (3 * weight) / (Math.PI * radius ** 2)
  for (let r = Math.max(0, Math.ceil(row - reach)); r <= Math.min(height - 1, row + reach); r++) {
    for (let c = Math.max(0, Math.ceil(column - reach)); c <= Math.min(width - 1, column + reach); c++) {
      const part = ((c - column) ** 2 + (r - row) ** 2) / reach ** 2
      if (part < 1) values[r * width + c] += top * (1 - part) ** 2
    }
  }
}

/** A radius that suits the number of points and their distances from the center, by Silverman's rule. */
export function usualRadius(distances: number[]): number {
  const sorted = distances.toSorted((a, b) => a - b)
  const standard = Math.sqrt(distances.reduce((sum, distance) => sum + distance ** 2, 0) / distances.length)
  const median = sorted[sorted.length >> 1]
  return 0.9 * Math.min(standard, Math.sqrt(1 / Math.log(2)) * median || standard) * distances.length ** -0.2
}
