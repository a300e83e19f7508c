import type { Point } from '../routes/Network'

/**
 * Divides stops among vehicles, as evenly as possible. Each vehicle gets the stops in one direction from the start,
 * beginning at the widest gap (Gillett and Miller's sweep, 1974).
 */
export default function divideStops<Stop extends { at: Point }>(
  stops: Stop[],
  [x, y]: Point,
  count: number,
): Stop[][] {
  const sorted = stops
    .map((stop) => ({ stop, angle: Math.atan2(stop.at[1] - y, stop.at[0] - x) }))
    .sort((a, b) => a.angle - b.angle)
  const gapBefore = (index: number) =>
    index
      ? sorted[index].angle - sorted[index - 1].angle
      : sorted[0].angle + 2 * Math.PI - sorted.at(-1)!.angle
  const first = sorted.reduce((best, _, index) => (gapBefore(index) > gapBefore(best) ? index : best), 0)
  const ordered = [...sorted.slice(first), ...sorted.slice(0, first)].map(({ stop }) => stop)
  const groupCount = Math.min(count, stops.length)
  return Array.from({ length: groupCount }, (_, index) =>
    ordered.slice(
      Math.round((index * ordered.length) / groupCount),
      Math.round(((index + 1) * ordered.length) / groupCount),
    ),
  )
}
