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
    const kept: number[] = []
    const count = points.length
    for (let i = 0; i < count; i += 2) {
      const j = i ? i - 2 : count - 2
      const inside = (points[i + axis] - limit) * sign >= 0
      if (inside !== (points[j + axis] - limit) * sign >= 0) {
        const part = (limit - points[j + axis]) / (points[i + axis] - points[j + axis])
        const other = points[j + 1 - axis] + part * (points[i + 1 - axis] - points[j + 1 - axis])
        if (axis) kept.push(other, limit)
        else kept.push(limit, other)
      }
      if (inside) kept.push(points[i], points[i + 1])
    }
    points = kept
    if (!kept.length) break
  }
  return points
}
