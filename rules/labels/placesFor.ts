import type { Box } from './CollisionIndex'

/** The middle of a text, and how far it is turned. */
export interface Spot {
  x: number
  y: number
  angle: number
}

export interface Size {
  width: number
  height: number
}

/** A screen or a sheet, in its pixels. */
export interface Ground extends Size {
  /** So many of them make one of a usual screen. */
  fineness: number
}

/** A feature in pixels: each line is x, y, x, y. */
export interface Placed {
  kind: 'point' | 'line' | 'polygon'
  lines: ArrayLike<number>[]
  /** How far its marker reaches. */
  reach: number
}

type Line = ArrayLike<number>

/** Where a text may stand for a feature, the best place first. */
export default function placesFor(
  { kind, lines, reach }: Placed,
  { width, height }: Size,
  placement: string | undefined,
  ground: Ground,
): Spot[] {
  if (kind === 'line') return alongLines(lines, width, ground)
  if (kind === 'point') return besidePoint(lines[0], reach, { width, height }, placement, ground)
  const room = roomWithin(lines, ground)
  // A name that is far wider than its land says more about the neighbours.
  return room && room.width > width * 0.8 ? [{ x: room.x, y: room.y, angle: 0 }] : []
}

/** What a text covers there. */
export function boxOf({ x, y, angle }: Spot, { width, height }: Size): Box {
  const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
  const [dx, dy] = [(cos * width + sin * height) / 2, (sin * width + cos * height) / 2]
  return [x - dx, y - dy, x + dx, y + dy]
}

/** A marker that can be seen well isn't covered by another feature's text; a very large one leaves no room. */
export function markerBox({ kind, lines: [line], reach }: Placed, { fineness }: Ground): Box | undefined {
  if (kind !== 'point' || !line?.length || reach < 3 * fineness || reach > 50 * fineness) return undefined
  const [x, y] = [line[0]!, line[1]!]
  return [x - reach, y - reach, x + reach, y + reach]
}

function besidePoint(
  line: Line | undefined,
  reach: number,
  { width, height }: Size,
  placement: string | undefined,
  { fineness }: Ground,
): Spot[] {
  if (!line?.length) return []
  const [across, down] = [reach + 2 * fineness + width / 2, reach + height / 2]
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
  const wished = /(Center|Above|Below)(Center|Left|Right)$/.exec(placement ?? '')?.[0] ?? 'AboveRight'
  return [wished, 'CenterRight', 'CenterLeft', 'AboveCenter', 'BelowCenter'].map((side) => {
    const [dx, dy] = sides[side]!
    return { x: line[0]! + dx, y: line[1]! + dy, angle: 0 }
  })
}

/** The middles of the straight runs that have room for a text, the longest first. */
function alongLines(lines: Line[], width: number, ground: Ground): Spot[] {
  const runs: (Spot & { length: number })[] = []
  for (const line of lines)
    for (let i = 2; i < line.length; i += 2) {
      const [ax, ay, bx, by] = [line[i - 2]!, line[i - 1]!, line[i]!, line[i + 1]!]
      const length = Math.hypot(bx - ax, by - ay)
      const [x, y] = [(ax + bx) / 2, (ay + by) / 2]
      if (length < width * 0.6 || x < 0 || y < 0 || x > ground.width || y > ground.height) continue
      const angle = Math.atan2(by - ay, bx - ax)
      // Nobody reads upside down.
      const isOver = Math.abs(angle) > Math.PI / 2
      runs.push({ x, y, length, angle: isOver ? angle - Math.sign(angle) * Math.PI : angle })
    }
  return runs.sort((a, b) => b.length - a.length)
}

/** The widest free stretch inside an area, on a few lines across what shows of its largest part. */
function roomWithin(lines: Line[], { width, height }: Ground) {
  let [top, bottom, largest] = [0, 0, 0]
  for (const line of lines) {
    const box = boundsOf(line)
    const [left, above] = [Math.max(0, box[0]), Math.max(0, box[1])]
    const [right, below] = [Math.min(width, box[2]), Math.min(height, box[3])]
    const size = right > left && below > above ? (right - left) * (below - above) : 0
    if (size > largest) [top, bottom, largest] = [above, below, size]
  }
  if (!largest) return null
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

function boundsOf(line: Line): Box {
  const box: Box = [Infinity, Infinity, -Infinity, -Infinity]
  for (let i = 0; i < line.length; i += 2) {
    const [x, y] = [line[i]!, line[i + 1]!]
    if (x < box[0]) box[0] = x
    if (y < box[1]) box[1] = y
    if (x > box[2]) box[2] = x
    if (y > box[3]) box[3] = y
  }
  return box
}
