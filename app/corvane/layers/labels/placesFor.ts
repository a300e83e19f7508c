import type DrawnShape from '../drawing/DrawnShape'
import { type Frame, pixelOf } from '../drawing/Frame'

export interface Spot {
  x: number
  y: number
  angle: number
}

export interface Size {
  width: number
  height: number
}

/** Where the middle of a text may stand for a feature, the best place first. */
export default function placesFor(
  shape: DrawnShape,
  frame: Frame,
  shift: number,
  { width, height }: Size,
  placement: string,
): Spot[] {
  if (shape.kind === 'places') return besidePoint(shape, frame, shift, { width, height }, placement)
  const lines = shape.parts.map((part) => {
    const line: number[] = []
    for (let i = 0; i < part.length; i += 2) {
      const { x, y } = pixelOf(frame, part[i]! + shift, part[i + 1]!)
      line.push(x, y)
    }
    return line
  })
  if (shape.kind === 'lines') return alongLines(lines, width, frame)
  const room = roomWithin(lines, frame)
  // A name that is far wider than its land says more about the neighbours.
  return room && room.width > width * 0.8 ? [{ x: room.x, y: room.y, angle: 0 }] : []
}

function besidePoint(
  { parts, look }: DrawnShape,
  frame: Frame,
  shift: number,
  { width, height }: Size,
  placement: string,
): Spot[] {
  const [px, py] = parts[0] ?? []
  if (px == null) return []
  const { x, y } = pixelOf(frame, px + shift, py!)
  const reach = look?.heat ? 0 : (look?.reach ?? 0)
  const [across, down] = [reach + 2 + width / 2, reach + height / 2]
  const sides: Record<string, [number, number]> = {
    CenterCenter: [0, 0],
    AboveCenter: [0, -down],
    BelowCenter: [0, down],
    CenterRight: [across, 0],
    CenterLeft: [-across, 0],
    AboveRight: [across, -down * 0.7],
    AboveLeft: [-across, -down * 0.7],
    BelowRight: [across, down * 0.7],
    BelowLeft: [-across, down * 0.7],
  }
  const wished = /(Center|Above|Below)(Center|Left|Right)$/.exec(placement)?.[0] ?? 'AboveRight'
  return [wished, 'CenterRight', 'CenterLeft', 'AboveCenter', 'BelowCenter'].map((side) => {
    const [dx, dy] = sides[side]!
    return { x: x + dx, y: y + dy, angle: 0 }
  })
}

/** The middles of the straight runs that have room for a text, the longest first. */
function alongLines(lines: number[][], width: number, frame: Frame): Spot[] {
  const runs: (Spot & { length: number })[] = []
  for (const line of lines)
    for (let i = 2; i < line.length; i += 2) {
      const [ax, ay, bx, by] = [line[i - 2]!, line[i - 1]!, line[i]!, line[i + 1]!]
      const length = Math.hypot(bx - ax, by - ay)
      const [x, y] = [(ax + bx) / 2, (ay + by) / 2]
      if (length < width * 0.6 || x < 0 || y < 0 || x > frame.width || y > frame.height) continue
      const angle = Math.atan2(by - ay, bx - ax)
      // Nobody reads upside down.
      const isOver = Math.abs(angle) > Math.PI / 2
      runs.push({ x, y, length, angle: isOver ? angle - Math.sign(angle) * Math.PI : angle })
    }
  return runs.sort((a, b) => b.length - a.length)
}

/** The widest free stretch inside an area, on a few lines across the part of it that shows. */
function roomWithin(lines: number[][], { width, height }: Frame) {
  let [top, bottom] = [Infinity, -Infinity]
  for (const line of lines)
    for (let i = 1; i < line.length; i += 2) {
      if (line[i]! < top) top = line[i]!
      if (line[i]! > bottom) bottom = line[i]!
    }
  top = Math.max(0, top)
  bottom = Math.min(height, bottom)
  if (!(bottom > top)) return null
  let best: { x: number; y: number; width: number; worth: number } | null = null
  for (const part of [0.5, 0.4, 0.6, 0.3, 0.7]) {
    const y = top + (bottom - top) * part
    const crossings: number[] = []
    for (const line of lines)
      for (let i = 2; i < line.length; i += 2) {
        const [ax, ay, bx, by] = [line[i - 2]!, line[i - 1]!, line[i]!, line[i + 1]!]
        if (ay > y !== by > y) crossings.push(ax + ((y - ay) / (by - ay)) * (bx - ax))
      }
    crossings.sort((a, b) => a - b)
    for (let i = 1; i < crossings.length; i += 2) {
      const [left, right] = [Math.max(0, crossings[i - 1]!), Math.min(width, crossings[i]!)]
      // The middle is the better place where both offer about the same.
      const worth = (right - left) * (1 - Math.abs(part - 0.5) * 0.8)
      if (worth > (best?.worth ?? 0)) best = { x: (left + right) / 2, y, width: right - left, worth }
    }
  }
  return best
}
