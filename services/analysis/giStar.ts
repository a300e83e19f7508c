import { errorFunction } from 'simple-statistics'

export interface HotSpot {
  /** Standard deviations above what chance would produce. */
  z: number
  /** The probability that chance alone makes such a difference. */
  p: number
  neighborCount: number
}

/**
 * Calculates Getis and Ord's Gi* for each value. The value and its neighbors weigh 1, and all others 0: see "Local
 * Spatial Autocorrelation Statistics", Geographical Analysis 27 (1995).
 */
export default function giStar(values: number[], neighborsOf: (index: number) => number[]) {
  const count = values.length
  const mean = values.reduce((sum, value) => sum + value, 0) / count
  const deviation = Math.sqrt(values.reduce((sum, value) => sum + (value - mean) ** 2, 0) / count)
  return (index: number): HotSpot => {
    const neighbors = neighborsOf(index)
    const weight = neighbors.length
    const sum = neighbors.reduce((sum, other) => sum + values[other], 0)
    const spread = deviation * Math.sqrt((count * weight - weight ** 2) / (count - 1))
    // If all values are the same, or all are neighbors, nothing stands out.
    const z = spread > 1e-12 * Math.abs(mean) ? (sum - mean * weight) / spread : 0
    return { z, p: 1 - errorFunction(Math.abs(z) / Math.SQRT2), neighborCount: weight - 1 }
  }
}

/** From -3 to 3: a cold or hot spot with a confidence of 99%, 95%, or 90%, or 0 for neither. */
export function levelOf({ z, p }: HotSpot): number {
  const level = p < 0.01 ? 3 : p < 0.05 ? 2 : p < 0.1 ? 1 : 0
  return level && level * Math.sign(z)
}
