import { isInside } from 'rules/drawing/dots'
import type DrawnShape from './DrawnShape'
import { copiesIn, type Frame, pixelOf, placeOf } from './Frame'
import { applyTo, inverse, type Matrix, type Pixel } from './matrix'

/**
 * Whether a shape or one of its copies is drawn at a pixel. `place` has the map coordinates of the pixel. Lines are hit
 * from up to `nearness` pixels away.
 */
export function isHit(shape: DrawnShape, frame: Frame, pixel: Pixel, place: Pixel, nearness = 3): boolean {
  const { look, transform } = shape
  if (!look) return false
  const reach = look.reach + nearness
  const near = reach * frame.resolution
  const isMoved = transform || shape.children
  // This rules out most shapes of a large layer.
  if (!isMoved && !(place.y >= shape.ymin - near && place.y <= shape.ymax + near)) return false
  const at = unmoved(transform, pixel)
  if (!at) return false
  const { x, y } = transform ? placeOf(frame, at) : place
  return copiesIn(frame, shape.xmin, shape.xmax, shape.reachIn(frame) + nearness).some((shift) => {
    if (!shape.children && (x - shift < shape.xmin - near || x - shift > shape.xmax + near)) return false
    if (shape.kind === 'places') return hitIndex(shape, frame, shift, at) >= 0
    if (shape.kind === 'areas' && look.fill && isInside(shape.parts, x - shift, y)) return true
    const rim = look.stroke ? (look.stroke.width / 2 + nearness) * frame.resolution : 0
    return rim > 0 && isBeside(shape.parts, x - shift, y, rim, shape.kind === 'areas')
  })
}

/** The index of the multipoint's marker at a pixel, or -1. */
export function markerAt(shape: DrawnShape, frame: Frame, pixel: Pixel): number {
  const at = unmoved(shape.transform, pixel)
  if (!at || shape.kind !== 'places') return -1
  for (const shift of copiesIn(frame, shape.xmin, shape.xmax, shape.reachIn(frame))) {
    const index = hitIndex(shape, frame, shift, at)
    if (index >= 0) return index
  }
  return -1
}

function hitIndex({ parts, children, look }: DrawnShape, frame: Frame, shift: number, at: Pixel): number {
  const places = parts[0] ?? []
  if (!look?.mark) return -1
  const { mark } = look
  const [cos, sin] = [Math.cos(look.angle), Math.sin(look.angle)]
  const [left, top, right, bottom] = mark.box
  // The last one is drawn on top.
  for (let i = places.length - 2; i >= 0; i -= 2) {
    const child = children?.[i / 2]
    const own = child ? unmoved(child.transform, at) : at
    if (!own || child?.visible === false) continue
    const place = pixelOf(frame, places[i]! + shift, places[i + 1]!)
    const [dx, dy] = [own.x - place.x - look.x, own.y - place.y - look.y]
    const [x, y] = [cos * dx + sin * dy, cos * dy - sin * dx]
    if (x < left - 1 || x > right + 1 || y < top - 1 || y > bottom + 1) continue
    if (!mark.contains || mark.contains(x, y)) return i / 2
  }
  return -1
}

function unmoved(transform: Matrix | null, pixel: Pixel): Pixel | null {
  if (!transform) return pixel
  const back = inverse(transform)
  return back && applyTo(back, pixel)
}

function isBeside(parts: number[][], x: number, y: number, distance: number, closed: boolean): boolean {
  const most = distance * distance
  for (const part of parts) {
    const last = part.length - 2
    for (let i = closed ? 0 : 2, j = closed ? last : 0; i <= last; j = i, i += 2) {
      const [ax, ay] = [part[j]!, part[j + 1]!]
      const [dx, dy] = [part[i]! - ax, part[i + 1]! - ay]
      const length = dx * dx + dy * dy
      const along = length ? Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / length)) : 0
      if ((x - ax - along * dx) ** 2 + (y - ay - along * dy) ** 2 <= most) return true
    }
  }
  return false
}

/** The corners of what is drawn, rotated with it: top left, top right, bottom right, bottom left. */
export function cornersOf(shape: DrawnShape, frame: Frame): Pixel[] {
  const look = shape.look
  const shift = nearestCopy(shape, frame)
  const low = pixelOf(frame, shape.xmin + shift, shape.ymin)
  const high = pixelOf(frame, shape.xmax + shift, shape.ymax)
  let corners = rectangle(low.x, high.y, high.x, low.y)
  if (shape.kind === 'places' && look?.mark && shape.parts[0]?.length === 2) {
    const [cos, sin] = [Math.cos(look.angle), Math.sin(look.angle)]
    corners = rectangle(...look.mark.box).map(({ x, y }) => ({
      x: low.x + look.x + cos * x - sin * y,
      y: low.y + look.y + sin * x + cos * y,
    }))
  }
  const { transform } = shape
  return transform ? corners.map((corner) => applyTo(transform, corner)) : corners
}

/** The offset of a copy that is on the screen, preferably the original. */
function nearestCopy({ xmin, xmax }: DrawnShape, frame: Frame): number {
  const copies = copiesIn(frame, xmin, xmax, 0)
  return copies.includes(0) ? 0 : (copies[0] ?? 0)
}

function rectangle(left: number, top: number, right: number, bottom: number): Pixel[] {
  return [
    { x: left, y: top },
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ]
}
