import { type Boxed, contains } from './geodata'

/** Finds roughly the point inside a ring that is farthest from its edge, with finer and finer grids. */
export default function roomiestPlace({ line, box }: Boxed): [number, number] {
  let [left, top, right, bottom] = box
  let best: [number, number] = [(left + right) / 2, (top + bottom) / 2]
  for (let round = 0; round < 4; round++) {
    const steps = round ? 6 : 16
    const [width, height] = [(right - left) / steps, (bottom - top) / steps]
    let greatest = -Infinity
    for (let i = 0; i <= steps; i++) {
      for (let j = 0; j <= steps; j++) {
        const [x, y] = [left + i * width, top + j * height]
        const room = roomAt(line, x, y)
        if (room > greatest) {
          greatest = room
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
function roomAt(line: Float64Array, x: number, y: number): number {
  let nearest = Infinity
  for (let i = 0, j = line.length - 2; i < line.length; j = i, i += 2) {
    const [ax, ay, bx, by] = [line[j], line[j + 1], line[i], line[i + 1]]
    const [dx, dy] = [bx - ax, by - ay]
    const length = dx * dx + dy * dy
    const part = length && Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / length))
    const distance = ((x - ax - part * dx) * 0.6) ** 2 + (y - ay - part * dy) ** 2
    if (distance < nearest) nearest = distance
  }
  return contains(line, x, y) ? Math.sqrt(nearest) : -Math.sqrt(nearest)
}
