import type DrawnShape from './DrawnShape'
import { copiesIn, type Frame, pixelOf } from './Frame'

/** Pixels of the page that are whole pixels of the screen, too, at all usual zooms. */
const step = 60
/** What a line's corners may stick out by. */
const rim = 10

/** The part of a frame that shapes lie in. Most layers fill little of a map, and the memory of canvases is dear. */
export default function partAround(shapes: DrawnShape[], frame: Frame): Frame {
  const { width, height, resolution } = frame
  let [left, top, right, bottom] = [width, height, 0, 0]
  for (const shape of shapes) {
    if (left <= 0 && top <= 0 && right >= width && bottom >= height) break
    const reach = shape.reachIn(frame) + rim
    const copies = copiesIn(frame, shape.xmin, shape.xmax, reach)
    if (!copies.length) continue
    const low = pixelOf(frame, shape.xmin + copies[0]!, shape.ymin)
    const high = pixelOf(frame, shape.xmax + copies.at(-1)!, shape.ymax)
    left = Math.min(left, low.x - reach)
    right = Math.max(right, high.x + reach)
    top = Math.min(top, high.y - reach)
    bottom = Math.max(bottom, low.y + reach)
  }
  const [x, wide] = onGrid(left, right, width)
  const [y, high] = onGrid(top, bottom, height)
  return {
    ...frame,
    x: frame.x + (x + wide / 2 - width / 2) * resolution,
    y: frame.y - (y + high / 2 - height / 2) * resolution,
    width: wide,
    height: high,
  }
}

/** Start and length of what lies within a side. */
function onGrid(from: number, to: number, length: number): [start: number, length: number] {
  const start = Math.max(0, Math.floor(from / step) * step)
  return [start, Math.max(0, Math.min(length, Math.ceil(to / step) * step) - start)]
}
