/** Scale denominators. 0 or undefined means no limit. `minScale` limits zooming out, so it is the larger number. */
export interface ScaleRange {
  minScale?: number
  maxScale?: number
}

/**
 * Whether something is visible at a scale. Servers round the same scale differently, so the limits have a tolerance.
 * Otherwise, layers could disappear at their last level.
 */
export default function isInScale(scale: number, { minScale, maxScale }: ScaleRange): boolean {
  return !(minScale && scale > minScale * 1.0001) && !(maxScale && scale < maxScale * 0.9999)
}
