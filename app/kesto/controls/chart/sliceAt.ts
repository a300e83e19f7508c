/**
 * Which slice of a pie lies some pixels right of and below its centre: clockwise from so many degrees after the
 * top, -1 for none.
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
  const turn = (Math.atan2(x, -y) / (2 * Math.PI) - startAngle / 360 + 2) % 1
  let end = 0
  return values.findIndex((value) => turn * total < (end += value ?? 0))
}
