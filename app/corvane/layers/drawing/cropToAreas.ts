import type DrawnShape from './DrawnShape'
import { type Frame, findWorldOffsets, type Rectangle, toPixel } from './Frame'

/** Where a shape is drawn, or was before it changed. */
export type DrawnArea = Pick<DrawnShape, 'xmin' | 'ymin' | 'xmax' | 'ymax' | 'reachIn'>

/** This many CSS pixels are a whole number of device pixels at all common zoom levels. */
const gridSize = 60
/** How many pixels the corners of a line may stick out. */
const cornerMargin = 10

/** The part of a frame that shapes take up. */
export function findDrawnRectangle(areas: Iterable<DrawnArea>, frame: Frame): Rectangle {
  const { width, height } = frame
  let [left, top, right, bottom] = [width, height, 0, 0]
  for (const area of areas) {
    if (left <= 0 && top <= 0 && right >= width && bottom >= height) break
    const reach = area.reachIn(frame) + cornerMargin
    const worldOffsets = findWorldOffsets(frame, area.xmin, area.xmax, reach)
    if (!worldOffsets.length) continue
    const bottomLeft = toPixel(frame, area.xmin + worldOffsets[0]!, area.ymin)
    const topRight = toPixel(frame, area.xmax + worldOffsets.at(-1)!, area.ymax)
    left = Math.min(left, bottomLeft.x - reach)
    right = Math.max(right, topRight.x + reach)
    top = Math.min(top, topRight.y - reach)
    bottom = Math.max(bottom, bottomLeft.y + reach)
  }
  const [x, visibleWidth] = alignToGrid(left, right, width)
  const [y, visibleHeight] = alignToGrid(top, bottom, height)
  return { x, y, width: visibleWidth, height: visibleHeight }
}

/** The part of a frame that a rectangle cuts out. */
export function cropFrame(frame: Frame, { x, y, width, height }: Rectangle): Frame {
  return {
    ...frame,
    x: frame.x + (x + width / 2 - frame.width / 2) * frame.resolution,
    y: frame.y - (y + height / 2 - frame.height / 2) * frame.resolution,
    width,
    height,
  }
}

/** The part of a frame that contains shapes. Most layers fill little of a map, and canvases take a lot of memory. */
export default function cropToAreas(areas: Iterable<DrawnArea>, frame: Frame): Frame {
  return cropFrame(frame, findDrawnRectangle(areas, frame))
}

/** The start and length of a range, rounded outward to `gridSize` and limited to the side's length. */
function alignToGrid(from: number, to: number, length: number): [start: number, length: number] {
  const start = Math.max(0, Math.floor(from / gridSize) * gridSize)
  return [start, Math.max(0, Math.min(length, Math.ceil(to / gridSize) * gridSize) - start)]
}
