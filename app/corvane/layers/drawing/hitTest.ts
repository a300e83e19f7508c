import { isInside } from 'rules/drawing/dots'
import type DrawnShape from './DrawnShape'
import { type Frame, findWorldOffsets, toMapPoint, toPixel } from './Frame'
import { applyTo, inverse, type Matrix, type Pixel } from './matrix'

/**
 * Whether a shape or one of its copies is drawn at a pixel. `mapPoint` has the map coordinates of the pixel. Lines are
 * hit from up to `tolerance` pixels away.
 */
export function isHit(
  shape: DrawnShape,
  frame: Frame,
  pixel: Pixel,
  mapPoint: Pixel,
  tolerance = 3,
): boolean {
  const { look, transform } = shape
  if (!look) return false
  const reach = look.reach + tolerance
  const margin = reach * frame.resolution
  const isMoved = transform || shape.children
  // This rules out most shapes of a large layer.
  if (!isMoved && !(mapPoint.y >= shape.ymin - margin && mapPoint.y <= shape.ymax + margin)) return false
  const untransformed = undoTransform(transform, pixel)
  if (!untransformed) return false
  const { x, y } = transform ? toMapPoint(frame, untransformed) : mapPoint
  return findWorldOffsets(frame, shape.xmin, shape.xmax, shape.reachIn(frame) + tolerance).some((shift) => {
    if (!shape.children && (x - shift < shape.xmin - margin || x - shift > shape.xmax + margin)) return false
    if (shape.kind === 'points') return findPointIndex(shape, frame, shift, untransformed) >= 0
    if (shape.kind === 'polygons' && look.fill && isInside(shape.parts, x - shift, y)) return true
    const lineDistance = look.stroke ? (look.stroke.width / 2 + tolerance) * frame.resolution : 0
    return lineDistance > 0 && isNearLine(shape.parts, x - shift, y, lineDistance, shape.kind === 'polygons')
  })
}

/** The index of the multipoint's marker at a pixel, or -1. */
export function findMarkerIndex(shape: DrawnShape, frame: Frame, pixel: Pixel): number {
  const untransformed = undoTransform(shape.transform, pixel)
  if (!untransformed || shape.kind !== 'points') return -1
  for (const shift of findWorldOffsets(frame, shape.xmin, shape.xmax, shape.reachIn(frame))) {
    const index = findPointIndex(shape, frame, shift, untransformed)
    if (index >= 0) return index
  }
  return -1
}

function findPointIndex(
  { parts, children, look }: DrawnShape,
  frame: Frame,
  shift: number,
  pixel: Pixel,
): number {
  const coordinates = parts[0] ?? []
  if (!look?.mark) return -1
  const { mark } = look
  const [cos, sin] = [Math.cos(look.angle), Math.sin(look.angle)]
  const [left, top, right, bottom] = mark.box
  // The last one is drawn on top.
  for (let i = coordinates.length - 2; i >= 0; i -= 2) {
    const child = children?.[i / 2]
    const localPixel = child ? undoTransform(child.transform, pixel) : pixel
    if (!localPixel || child?.visible === false) continue
    const center = toPixel(frame, coordinates[i]! + shift, coordinates[i + 1]!)
    const [dx, dy] = [localPixel.x - center.x - look.x, localPixel.y - center.y - look.y]
    const [x, y] = [cos * dx + sin * dy, cos * dy - sin * dx]
    if (x < left - 1 || x > right + 1 || y < top - 1 || y > bottom + 1) continue
    if (!mark.contains || mark.contains(x, y)) return i / 2
  }
  return -1
}

function undoTransform(transform: Matrix | null, pixel: Pixel): Pixel | null {
  if (!transform) return pixel
  const inverted = inverse(transform)
  return inverted && applyTo(inverted, pixel)
}

function isNearLine(parts: number[][], x: number, y: number, distance: number, closed: boolean): boolean {
  const maxSquared = distance * distance
  for (const part of parts) {
    const last = part.length - 2
    for (let i = closed ? 0 : 2, j = closed ? last : 0; i <= last; j = i, i += 2) {
      const [ax, ay] = [part[j]!, part[j + 1]!]
      const [dx, dy] = [part[i]! - ax, part[i + 1]! - ay]
      const squaredLength = dx * dx + dy * dy
      const fraction = squaredLength
        ? Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / squaredLength))
        : 0
      if ((x - ax - fraction * dx) ** 2 + (y - ay - fraction * dy) ** 2 <= maxSquared) return true
    }
  }
  return false
}

/** The corners of what is drawn, rotated with it: top left, top right, bottom right, bottom left. */
export function cornersOf(shape: DrawnShape, frame: Frame): Pixel[] {
  const look = shape.look
  const shift = findVisibleOffset(shape, frame)
  const bottomLeft = toPixel(frame, shape.xmin + shift, shape.ymin)
  const topRight = toPixel(frame, shape.xmax + shift, shape.ymax)
  let corners = toCorners(bottomLeft.x, topRight.y, topRight.x, bottomLeft.y)
  if (shape.kind === 'points' && look?.mark && shape.parts[0]?.length === 2) {
    const [cos, sin] = [Math.cos(look.angle), Math.sin(look.angle)]
    corners = toCorners(...look.mark.box).map(({ x, y }) => ({
      x: bottomLeft.x + look.x + cos * x - sin * y,
      y: bottomLeft.y + look.y + sin * x + cos * y,
    }))
  }
  const { transform } = shape
  return transform ? corners.map((corner) => applyTo(transform, corner)) : corners
}

/** The offset of a copy that is on the screen, preferably the original. */
function findVisibleOffset({ xmin, xmax }: DrawnShape, frame: Frame): number {
  const worldOffsets = findWorldOffsets(frame, xmin, xmax, 0)
  return worldOffsets.includes(0) ? 0 : (worldOffsets[0] ?? 0)
}

function toCorners(left: number, top: number, right: number, bottom: number): Pixel[] {
  return [
    { x: left, y: top },
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ]
}
