import type { Box } from './geodata'
import type { Line } from './simplify'

/** The part of a ring inside a box. Each side of the box cuts off what is beyond it. */
export default function clip(ring: Line, box: Box): ArrayLike<number> {
  let points: ArrayLike<number> = ring
  for (const [axis, limit, sign] of [
    [0, box[0], 1],
    [0, box[2], -1],
    [1, box[1], 1],
    [1, box[3], -1],
  ]) {
    const clipped: number[] = []
    const count = points.length
    for (let i = 0; i < count; i += 2) {
      const j = i ? i - 2 : count - 2
      const inside = (points[i + axis] - limit) * sign >= 0
      if (inside !== (points[j + axis] - limit) * sign >= 0) {
        const fraction = (limit - points[j + axis]) / (points[i + axis] - points[j + axis])
        const crossing = points[j + 1 - axis] + fraction * (points[i + 1 - axis] - points[j + 1 - axis])
        if (axis) clipped.push(crossing, limit)
        else clipped.push(limit, crossing)
      }
      if (inside) clipped.push(points[i], points[i + 1])
    }
    points = clipped
    if (!clipped.length) break
  }
  return points
}
