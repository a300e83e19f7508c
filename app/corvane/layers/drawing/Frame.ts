import type EngineMap from 'ol/Map'
import type { Pixel } from './matrix'

/** What of the world a canvas shows, and in how many pixels. */
export interface Frame {
  /** The middle, in map units. */
  x: number
  y: number
  resolution: number
  width: number
  height: number
  /** Device pixels for one of the page's. */
  ratio: number
  /** Map units around the world, 0 where it doesn't repeat. */
  world: number
}

/** A part of a frame, or of a canvas, in its pixels. */
export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

/** What a map shows now. */
export function frameOf(engineMap: EngineMap | null, world: number): Frame {
  const [width = 0, height = 0] = engineMap?.getSize() ?? []
  const { center = [0, 0], resolution = 1 } = engineMap?.getView().getState() ?? {}
  const [x = 0, y = 0] = center
  return { x, y, resolution, width, height, ratio: window.devicePixelRatio || 1, world }
}

export function isSame(a: Frame | null, b: Frame): boolean {
  return (
    !!a &&
    a.x === b.x &&
    a.y === b.y &&
    a.resolution === b.resolution &&
    a.width === b.width &&
    a.height === b.height &&
    a.ratio === b.ratio
  )
}

export function pixelOf({ x, y, resolution, width, height }: Frame, px: number, py: number): Pixel {
  return { x: width / 2 + (px - x) / resolution, y: height / 2 - (py - y) / resolution }
}

/** Map units of a pixel. */
export function placeOf({ x, y, resolution, width, height }: Frame, pixel: Pixel): Pixel {
  return { x: x + (pixel.x - width / 2) * resolution, y: y - (pixel.y - height / 2) * resolution }
}

/** How far, in map units, the copies lie that show something between `xmin` and `xmax` in the frame. */
export function copiesIn(frame: Frame, xmin: number, xmax: number, reach: number): readonly number[] {
  const half = (frame.width / 2 + reach) * frame.resolution
  const [left, right] = [frame.x - half, frame.x + half]
  const { world } = frame
  if (!world) return xmax >= left && xmin <= right ? original : none
  const first = Math.ceil((left - xmax) / world)
  const last = Math.floor((right - xmin) / world)
  if (first > last) return none
  if (first === 0 && last === 0) return original
  return Array.from({ length: last - first + 1 }, (_, i) => (first + i) * world)
}

const none: readonly number[] = []
const original: readonly number[] = [0]
