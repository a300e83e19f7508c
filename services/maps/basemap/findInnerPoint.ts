import { type BoxedLine, contains } from './geodata'

/** Finds roughly the point inside a ring that is farthest from its edge, with finer and finer grids. */
export default function findInnerPoint({ line, box }: BoxedLine): [number, number] {
  let [left, top, right, bottom] = box
  let best: [number, number] = [(left + right) / 2, (top + bottom) / 2]
  for (let round = 0; round < 4; round++) {
    const steps = round ? 6 : 16
    const [width, height] = [(right - left) / steps, (bottom - top) / steps]
    let maxClearance = -Infinity
    for (let i = 0; i <= steps; i++) {
      for (let j = 0; j <= steps; j++) {
        const [x, y] = [left + i * width, top + j * height]
        const clearance = clearanceAt(line, x, y)
        if (clearance > maxClearance) {
          maxClearance = clearance
          best = [x, y]
        }
      }
    }
    ;[left, right] = [best[0] - width, best[0] + width]
    ;[top, bottom] = [best[1] - height, best[1] + height]
  }
  return best
}

/** Labels are wide, so they need more room at the sides than above and below. */
function clearanceAt(line: Float64Array, x: number, y: number): number {
  let minSquaredDistance = Infinity
  for (let i = 0, j = line.length - 2; i < line.length; j = i, i += 2) {
    const [ax, ay, bx, by] = [line[j], line[j + 1], line[i], line[i + 1]]
    const [dx, dy] = [bx - ax, by - ay]
    const squaredLength = dx * dx + dy * dy
    const fraction =
      squaredLength && Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / squaredLength))
    const squaredDistance = ((x - ax - fraction * dx) * 0.6) ** 2 + (y - ay - fraction * dy) ** 2
    if (squaredDistance < minSquaredDistance) minSquaredDistance = squaredDistance
  }
  return contains(line, x, y) ? Math.sqrt(minSquaredDistance) : -Math.sqrt(minSquaredDistance)
}
