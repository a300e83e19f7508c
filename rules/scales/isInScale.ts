/** Denominators; 0 or nothing is no limit. `minScale` is the farther out. */
export interface ScaleRange {
  minScale?: number
  maxScale?: number
}

/**
 * Whether something shows at a scale; without one, all does. Servers round the same scale each in their own way: that
 * keeps no layer from showing at its last level.
 */
export default function isInScale(scale: number, { minScale, maxScale }: ScaleRange): boolean {
  return !(minScale && scale > minScale * 1.0001) && !(maxScale && scale < maxScale * 0.9999)
}
