/**
 * The index of the slice at `x` pixels right of and `y` pixels below the center of a pie, or -1. The slices run
 * clockwise from `startAngle`, in degrees from the top.
 */
export default function sliceAt(
  x: number,
  y: number,
  radius: number,
  values: (number | null)[],
  startAngle = 0,
): number {
  if (Math.hypot(x, y) > radius) return -1
  const total = values.reduce<number>((sum, value) => sum + (value ?? 0), 0)
  const fraction = (Math.atan2(x, -y) / (2 * Math.PI) - startAngle / 360 + 2) % 1
  let end = 0
  return values.findIndex((value) => fraction * total < (end += value ?? 0))
}
