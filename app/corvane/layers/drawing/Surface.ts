import { type Frame, type Rectangle, toPixel } from './Frame'
import type { Box } from './paths'

/** A layer's canvas and the frame that was drawn on it last. It's only about as large as what is drawn there. */
export default class Surface {
  readonly canvas = document.createElement('canvas')
  readonly context: CanvasRenderingContext2D
  drawnFrame: Frame | null = null
  /** The part of the frame that the canvas covers. */
  part: Frame | null = null

  /** With `useCpu`, the CPU draws the canvas, so that drawing happens at a known time and can be measured. */
  constructor(useCpu = false) {
    this.context = this.canvas.getContext('2d', { willReadFrequently: useCpu })!
    this.canvas.width = this.canvas.height = 0
    this.canvas.style.cssText =
      'position: absolute; left: 0; top: 0; transform-origin: 0 0; pointer-events: none'
  }

  /** Clears the canvas, and fits it to the part of a frame that has content. */
  reset(frame: Frame, part: Frame): void {
    const { canvas, context } = this
    const [width, height] = [Math.round(part.width * part.ratio), Math.round(part.height * part.ratio)]
    context.setTransform(1, 0, 0, 1, 0, 0)
    // Allocating memory for a new size takes longer than clearing a canvas that is a little too large.
    const isLargeEnough = canvas.width >= width && canvas.height >= height
    if (isLargeEnough && canvas.width * canvas.height <= 2 * width * height)
      context.clearRect(0, 0, canvas.width, canvas.height)
    else {
      canvas.width = width
      canvas.height = height
    }
    canvas.style.width = `${canvas.width / frame.ratio}px`
    canvas.style.height = `${canvas.height / frame.ratio}px`
    this.drawnFrame = frame
    this.part = part
  }

  /** Makes the browser execute drawing commands that it has only recorded so far. */
  flush(): void {
    try {
      this.context.getImageData(0, 0, 1, 1)
    } catch {
      // A canvas with an image from another server can't be read. It is drawn when it is shown.
    }
  }

  /** Converts a part of the drawn frame to canvas pixels. Null if the canvas doesn't cover all of it. */
  regionOf({ x, y, width, height }: Rectangle): Rectangle | null {
    const { drawnFrame, part } = this
    if (!drawnFrame || !part) return null
    const center = toPixel(drawnFrame, part.x, part.y)
    const [left, top] = [x - center.x + part.width / 2, y - center.y + part.height / 2]
    const [right, bottom] = [left + width, top + height]
    if (Math.min(left, top, part.width - right, part.height - bottom) < -0.5) return null
    const [x1, y1, x2, y2] = [left, top, right, bottom].map((value) => Math.round(value * part.ratio)) as Box
    return { x: x1, y: y1, width: x2 - x1, height: y2 - y1 }
  }

  /** Frees the canvas's memory until it is drawn on again. */
  release(): void {
    if (!this.drawnFrame) return
    this.canvas.width = this.canvas.height = 0
    this.drawnFrame = this.part = null
  }

  /** Positions the finished image for another frame. */
  alignWith(frame: Frame): void {
    const { part } = this
    if (!part) return
    const scale = part.resolution / frame.resolution
    const x = frame.width / 2 + horizontalDistance(part, frame) / frame.resolution - (part.width / 2) * scale
    const y = frame.height / 2 - (part.y - frame.y) / frame.resolution - (part.height / 2) * scale
    // Align with whole pixels, or the image gets blurred.
    const snap = (length: number) => (scale === 1 ? Math.round(length * frame.ratio) / frame.ratio : length)
    const isIdentity = scale === 1 && !snap(x) && !snap(y)
    this.canvas.style.transform = isIdentity ? '' : `matrix(${scale}, 0, 0, ${scale}, ${snap(x)}, ${snap(y)})`
  }

  /** Whether the image still fills a frame. */
  covers(frame: Frame): boolean {
    const { drawnFrame } = this
    if (!drawnFrame) return false
    // Ignore gaps of up to a thousandth of a pixel.
    const tolerance = 1e-3 * frame.resolution
    const maxDx = (drawnFrame.width * drawnFrame.resolution - frame.width * frame.resolution) / 2 + tolerance
    const maxDy =
      (drawnFrame.height * drawnFrame.resolution - frame.height * frame.resolution) / 2 + tolerance
    return (
      Math.abs(horizontalDistance(drawnFrame, frame)) <= maxDx && Math.abs(drawnFrame.y - frame.y) <= maxDy
    )
  }
}

/** The horizontal distance between the centers of two frames. On a map that repeats the world, to the nearest copy. */
export function horizontalDistance(frame: Frame, { x, world }: Frame): number {
  const distance = frame.x - x
  return world ? distance - Math.round(distance / world) * world : distance
}
