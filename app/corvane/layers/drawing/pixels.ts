import type DrawnShape from './DrawnShape'
import { type Frame, findWorldOffsets, type Rectangle } from './Frame'
import type { Look } from './looks'

/** The pixels of a mark, with its point at the center. */
export interface MarkPixels {
  pixels: Uint32Array
  /** The distance from the left and top edges to the point. */
  halfSize: number
  ratio: number
}

/** Rows that are computed together, so that they fit in the processor's cache. */
const bandHeight = 256

/**
 * Draws points directly into the pixels of a canvas, many times faster than the canvas draws images. Replaces what the
 * region showed, and yields between parts of the work.
 */
export function* drawPoints(
  context: CanvasRenderingContext2D,
  frame: Frame,
  shapes: readonly DrawnShape[],
  region: Rectangle,
): Generator<void> {
  const { ratio } = frame
  const scale = ratio / frame.resolution
  const left = (frame.width * ratio) / 2 - frame.x * scale
  const top = (frame.height * ratio) / 2 + frame.y * scale
  const band = new ImageData(region.width, Math.min(bandHeight, region.height))
  const pixels = new Uint32Array(band.data.buffer)
  for (let y = region.y; y < region.y + region.height; y += bandHeight) {
    const height = Math.min(bandHeight, region.y + region.height - y)
    pixels.fill(0)
    let count = 0
    for (const { parts, xmin, ymin, xmax, ymax, look } of shapes) {
      if (++count % 2048 === 0) yield
      // A shape that has changed in the meantime is drawn later.
      if (!look?.markPixels) continue
      const { pixels: markPixels, halfSize } = look.markPixels
      if (top - ymin * scale + halfSize < y || top - ymax * scale - halfSize > y + height) continue
      const coordinates = parts[0]!
      for (const shift of findWorldOffsets(frame, xmin, xmax, look.reach))
        for (let i = 0; i < coordinates.length; i += 2) {
          const px = Math.round(left + (coordinates[i]! + shift) * scale) - halfSize - region.x
          const py = Math.round(top - coordinates[i + 1]! * scale) - halfSize - y
          drawSquare(markPixels, 2 * halfSize, pixels, region.width, height, px, py)
        }
    }
    context.putImageData(band, region.x, y, 0, 0, region.width, height)
    yield
  }
}

/** Draws a square of pixels over others. */
function drawSquare(
  square: Uint32Array,
  size: number,
  pixels: Uint32Array,
  width: number,
  height: number,
  x: number,
  y: number,
): void {
  const [first, last] = [Math.max(0, -x), Math.min(size, width - x)]
  const end = Math.min(size, height - y)
  for (let row = Math.max(0, -y); row < end; row++) {
    const from = row * size
    const to = (y + row) * width + x
    for (let i = first; i < last; i++) {
      const color = square[from + i]!
      if (!color) continue
      const below = pixels[to + i]!
      pixels[to + i] = !below || color >>> 24 === 255 ? color : blend(color, below)
    }
  }
}

/**
 * Blends a color over another. Both are in the format of `ImageData`: alpha in the highest byte, and not premultiplied.
 */
function blend(color: number, below: number): number {
  const alpha = color >>> 24
  const belowAlpha = ((below >>> 24) * (255 - alpha)) / 255
  const totalAlpha = alpha + belowAlpha
  const mix = (bits: number) =>
    Math.round((((color >>> bits) & 255) * alpha + ((below >>> bits) & 255) * belowAlpha) / totalAlpha) <<
    bits
  return (mix(0) | mix(8) | mix(16) | (Math.round(totalAlpha) << 24)) >>> 0
}

/** Whether `drawPoints` can draw the shapes: many points with few looks, whose images can be read. */
export function canDrawPoints(shapes: readonly DrawnShape[], ratio: number): boolean {
  const looks = new Set<Look>()
  for (const { kind, transform, children, look } of shapes) {
    if (kind !== 'points' || transform || children || !look?.mark) return false
    looks.add(look)
  }
  return looks.size * 10 < shapes.length && [...looks].every((look) => getMarkPixels(look, ratio))
}

function getMarkPixels(look: Look, ratio: number): MarkPixels | null {
  if (look.markPixels === undefined || (look.markPixels && look.markPixels.ratio !== ratio)) {
    const canvas = renderMark(look, ratio)
    const size = canvas.width
    try {
      const { data } = canvas.getContext('2d')!.getImageData(0, 0, size, size)
      look.markPixels = { pixels: new Uint32Array(data.buffer), halfSize: size / 2, ratio }
    } catch {
      // An image from another server can be shown, but not read.
      look.markPixels = null
    }
  }
  return look.markPixels
}

/** Draws a look's mark on a separate canvas, with its point at the center. */
export function renderMark(look: Look, ratio: number): OffscreenCanvas {
  const halfSize = Math.ceil(look.reach * ratio) + 1
  const canvas = new OffscreenCanvas(2 * halfSize, 2 * halfSize)
  // Both kinds of contexts have the same drawing methods.
  const context = canvas.getContext('2d') as unknown as CanvasRenderingContext2D
  context.translate(halfSize, halfSize)
  context.scale(ratio, ratio)
  context.translate(look.x, look.y)
  context.rotate(look.angle)
  look.mark!.paint(context)
  return canvas
}
