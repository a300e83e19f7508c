import type DrawnShape from './DrawnShape'
import { copiesIn, type Frame, pixelOf, type Rectangle } from './Frame'

/** Where a shape is drawn, or was before it changed. */
export type Spot = Pick<DrawnShape, 'xmin' | 'ymin' | 'xmax' | 'ymax' | 'reachIn'>

/** This many CSS pixels are a whole number of device pixels at all common zoom levels. */
const step = 60
/** How many pixels the corners of a line may stick out. */
const rim = 10

/** The part of a frame that shapes take up. */
export function roomAround(spots: Iterable<Spot>, frame: Frame): Rectangle {
  const { width, height } = frame
  let [left, top, right, bottom] = [width, height, 0, 0]
  for (const spot of spots) {
    if (left <= 0 && top <= 0 && right >= width && bottom >= height) break
    const reach = spot.reachIn(frame) + rim
    const copies = copiesIn(frame, spot.xmin, spot.xmax, reach)
    if (!copies.length) continue
    const low = pixelOf(frame, spot.xmin + copies[0]!, spot.ymin)
    const high = pixelOf(frame, spot.xmax + copies.at(-1)!, spot.ymax)
    left = Math.min(left, low.x - reach)
    right = Math.max(right, high.x + reach)
    top = Math.min(top, high.y - reach)
    bottom = Math.max(bottom, low.y + reach)
  }
  const [x, wide] = onGrid(left, right, width)
  const [y, high] = onGrid(top, bottom, height)
  return { x, y, width: wide, height: high }
}

/** The part of a frame that a rectangle cuts out. */
export function partOf(frame: Frame, { x, y, width, height }: Rectangle): Frame {
  return {
    ...frame,
    x: frame.x + (x + width / 2 - frame.width / 2) * frame.resolution,
    y: frame.y - (y + height / 2 - frame.height / 2) * frame.resolution,
    width,
    height,
  }
}

/** The part of a frame that contains shapes. Most layers fill little of a map, and canvases take a lot of memory. */
export default function partAround(spots: Iterable<Spot>, frame: Frame): Frame {
  return partOf(frame, roomAround(spots, frame))
}

/** The start and length of a range, rounded outward to `step` and limited to the side's length. */
function onGrid(from: number, to: number, length: number): [start: number, length: number] {
  const start = Math.max(0, Math.floor(from / step) * step)
  return [start, Math.max(0, Math.min(length, Math.ceil(to / step) * step) - start)]
}
