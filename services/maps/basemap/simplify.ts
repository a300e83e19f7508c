/** The coordinates of points, one after the other: x, y, x, y. */
export type Line = Float64Array

/** Removes points that are closer than `tolerance` to the line between the others. Both ends stay. */
export default function simplify(line: Line, tolerance: number): Line {
  const count = line.length / 2
  if (count < 3) return line
  const isKept = new Uint8Array(count)
  isKept[0] = isKept[count - 1] = 1
  const ranges = [[0, count - 1]]
  for (let range = ranges.pop(); range; range = ranges.pop()) {
    const [first, last] = range
    let farthest = 0
    let maxSquaredDistance = tolerance * tolerance
    for (let i = first + 1; i < last; i++) {
      const squaredDistance = squareDistance(line, i, first, last)
      if (squaredDistance > maxSquaredDistance) {
        maxSquaredDistance = squaredDistance
        farthest = i
      }
    }
    if (!farthest) continue
    isKept[farthest] = 1
    ranges.push([first, farthest], [farthest, last])
  }
  return line.filter((_, i) => isKept[i >> 1])
}

/** The squared distance from a point to the segment between two others, which may coincide if the line is closed. */
function squareDistance(line: Line, i: number, a: number, b: number): number {
  const [ax, ay, bx, by] = [line[2 * a], line[2 * a + 1], line[2 * b], line[2 * b + 1]]
  const [px, py] = [line[2 * i] - ax, line[2 * i + 1] - ay]
  const [dx, dy] = [bx - ax, by - ay]
  const squaredLength = dx * dx + dy * dy
  const fraction = squaredLength && Math.max(0, Math.min(1, (px * dx + py * dy) / squaredLength))
  return (px - fraction * dx) ** 2 + (py - fraction * dy) ** 2
}
