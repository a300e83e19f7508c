import type { Box } from './CollisionIndex'

/** The center of a text, and its rotation. */
export interface Spot {
  x: number
  y: number
  angle: number
}

export interface Size {
  width: number
  height: number
}

/** The size of a screen or a sheet, in its own pixels. */
export interface Surface extends Size {
  /** The number of pixels that are as wide as one pixel of a standard screen. */
  pixelRatio: number
}

/** A feature in pixels: each line is x, y, x, y. */
export interface ProjectedFeature {
  kind: 'point' | 'line' | 'polygon'
  lines: ArrayLike<number>[]
  /** How far the marker extends from its center. */
  markerRadius: number
}

type Line = ArrayLike<number>

/** Where a feature's text can go, best position first. */
export default function findLabelSpots(
  { kind, lines, markerRadius }: ProjectedFeature,
  { width, height }: Size,
  placement: string | undefined,
  surface: Surface,
): Spot[] {
  if (kind === 'line') return spotsOnLines(lines, width, surface)
  if (kind === 'point') return spotsAroundPoint(lines[0], markerRadius, { width, height }, placement, surface)
  const stretch = findWidestStretch(lines, surface)
  // A name much wider than its area would seem to belong to the neighbors.
  return stretch && stretch.width > width * 0.8 ? [{ x: stretch.x, y: stretch.y, angle: 0 }] : []
}

/** The box that a text covers. */
export function boxOf({ x, y, angle }: Spot, { width, height }: Size): Box {
  const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
  const [dx, dy] = [(cos * width + sin * height) / 2, (sin * width + cos * height) / 2]
  return [x - dx, y - dy, x + dx, y + dy]
}

/**
 * The marker's box, which texts of other features mustn't cover. Tiny markers have none, and neither do very large
 * ones, which would leave no room.
 */
export function markerBox(
  { kind, lines: [line], markerRadius }: ProjectedFeature,
  { pixelRatio }: Surface,
): Box | undefined {
  if (kind !== 'point' || !line?.length || markerRadius < 3 * pixelRatio || markerRadius > 50 * pixelRatio)
    return undefined
  const [x, y] = [line[0]!, line[1]!]
  return [x - markerRadius, y - markerRadius, x + markerRadius, y + markerRadius]
}

function spotsAroundPoint(
  line: Line | undefined,
  markerRadius: number,
  { width, height }: Size,
  placement: string | undefined,
  { pixelRatio }: Surface,
): Spot[] {
  if (!line?.length) return []
  const [offsetX, offsetY] = [markerRadius + 2 * pixelRatio + width / 2, markerRadius + height / 2]
  const sides: Record<string, [number, number]> = {
    CenterCenter: [0, 0],
    AboveCenter: [0, -offsetY],
    BelowCenter: [0, offsetY],
    CenterRight: [offsetX, 0],
    CenterLeft: [-offsetX, 0],
    AboveRight: [offsetX, -offsetY * 0.7],
    AboveLeft: [-offsetX, -offsetY * 0.7],
    BelowRight: [offsetX, offsetY * 0.7],
    BelowLeft: [-offsetX, offsetY * 0.7],
  }
  const preferred = /(Center|Above|Below)(Center|Left|Right)$/.exec(placement ?? '')?.[0] ?? 'AboveRight'
  return [preferred, 'CenterRight', 'CenterLeft', 'AboveCenter', 'BelowCenter'].map((side) => {
    const [dx, dy] = sides[side]!
    return { x: line[0]! + dx, y: line[1]! + dy, angle: 0 }
  })
}

/** The centers of the straight segments with room for a text, longest first. */
function spotsOnLines(lines: Line[], width: number, surface: Surface): Spot[] {
  const segments: (Spot & { length: number })[] = []
  for (const line of lines)
    for (let i = 2; i < line.length; i += 2) {
      const [ax, ay, bx, by] = [line[i - 2]!, line[i - 1]!, line[i]!, line[i + 1]!]
      const length = Math.hypot(bx - ax, by - ay)
      const [x, y] = [(ax + bx) / 2, (ay + by) / 2]
      if (length < width * 0.6 || x < 0 || y < 0 || x > surface.width || y > surface.height) continue
      const angle = Math.atan2(by - ay, bx - ax)
      // Don't write upside down.
      const isUpsideDown = Math.abs(angle) > Math.PI / 2
      segments.push({ x, y, length, angle: isUpsideDown ? angle - Math.sign(angle) * Math.PI : angle })
    }
  return segments.sort((a, b) => b.length - a.length)
}

/** The widest free stretch inside an area, along a few horizontal lines across the visible part of its largest ring. */
function findWidestStretch(lines: Line[], { width, height }: Surface) {
  let [top, bottom, largest] = [0, 0, 0]
  for (const line of lines) {
    const box = boundsOf(line)
    const [left, boxTop] = [Math.max(0, box[0]), Math.max(0, box[1])]
    const [right, boxBottom] = [Math.min(width, box[2]), Math.min(height, box[3])]
    const size = right > left && boxBottom > boxTop ? (right - left) * (boxBottom - boxTop) : 0
    if (size > largest) [top, bottom, largest] = [boxTop, boxBottom, size]
  }
  if (!largest) return null
  let best: { x: number; y: number; width: number; score: number } | null = null
  for (const fraction of [0.5, 0.4, 0.6, 0.3, 0.7]) {
    const y = top + (bottom - top) * fraction
    const crossings: number[] = []
    for (const line of lines)
      for (let i = 2; i < line.length; i += 2) {
        const [ax, ay, bx, by] = [line[i - 2]!, line[i - 1]!, line[i]!, line[i + 1]!]
        if (ay > y !== by > y) crossings.push(ax + ((y - ay) / (by - ay)) * (bx - ax))
      }
    crossings.sort((a, b) => a - b)
    for (let i = 1; i < crossings.length; i += 2) {
      const [left, right] = [Math.max(0, crossings[i - 1]!), Math.min(width, crossings[i]!)]
      // Prefer the center if it offers about as much room.
      const score = (right - left) * (1 - Math.abs(fraction - 0.5) * 0.8)
      if (score > (best?.score ?? 0)) best = { x: (left + right) / 2, y, width: right - left, score }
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
