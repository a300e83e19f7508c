import type EngineMap from 'ol/Map'
import type { Pixel } from './matrix'

/** The part of the world that a canvas shows, and its size in pixels. */
export interface Frame {
  /** The center, in map units. */
  x: number
  y: number
  resolution: number
  width: number
  height: number
  /** Device pixels per CSS pixel. */
  ratio: number
  /** The width of the world in map units, or 0 if the map doesn't repeat it. */
  world: number
}

/** A part of a frame in CSS pixels, or of a canvas in device pixels. */
export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

/** The frame that a map shows now. */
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

export function toPixel({ x, y, resolution, width, height }: Frame, px: number, py: number): Pixel {
  return { x: width / 2 + (px - x) / resolution, y: height / 2 - (py - y) / resolution }
}

export function toMapPoint({ x, y, resolution, width, height }: Frame, pixel: Pixel): Pixel {
  return { x: x + (pixel.x - width / 2) * resolution, y: y - (pixel.y - height / 2) * resolution }
}

/**
 * The offsets, in map units, of the copies of the world in which something between `xmin` and `xmax` is in the frame.
 */
export function findWorldOffsets(frame: Frame, xmin: number, xmax: number, reach: number): readonly number[] {
  const halfWidth = (frame.width / 2 + reach) * frame.resolution
  const [left, right] = [frame.x - halfWidth, frame.x + halfWidth]
  const { world } = frame
  if (!world) return xmax >= left && xmin <= right ? originalOnly : none
  const first = Math.ceil((left - xmax) / world)
  const last = Math.floor((right - xmin) / world)
  if (first > last) return none
  if (first === 0 && last === 0) return originalOnly
  return Array.from({ length: last - first + 1 }, (_, i) => (first + i) * world)
}

const none: readonly number[] = []
const originalOnly: readonly number[] = [0]
