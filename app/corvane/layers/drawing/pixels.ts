import type DrawnShape from './DrawnShape'
import { copiesIn, type Frame, type Rectangle } from './Frame'
import type { Look } from './looks'

/** The pixels of a mark, with its point at the center. */
export interface Print {
  pixels: Uint32Array
  /** The distance from the left and top edges to the point. */
  side: number
  ratio: number
}

/** Rows that are computed together, so that they fit in the processor's cache. */
const rows = 256

/**
 * Draws points directly into the pixels of a canvas, many times faster than the canvas draws images. Replaces what the
 * region showed, and yields between parts of the work.
 */
export function* printPlaces(
  context: CanvasRenderingContext2D,
  frame: Frame,
  shapes: readonly DrawnShape[],
  region: Rectangle,
): Generator<void> {
  const { ratio } = frame
  const scale = ratio / frame.resolution
  const left = (frame.width * ratio) / 2 - frame.x * scale
  const top = (frame.height * ratio) / 2 + frame.y * scale
  const band = new ImageData(region.width, Math.min(rows, region.height))
  const pixels = new Uint32Array(band.data.buffer)
  for (let y = region.y; y < region.y + region.height; y += rows) {
    const height = Math.min(rows, region.y + region.height - y)
    pixels.fill(0)
    let count = 0
    for (const { parts, xmin, ymin, xmax, ymax, look } of shapes) {
      if (++count % 2048 === 0) yield
      // A shape that has changed in the meantime is drawn later.
      if (!look?.print) continue
      const { pixels: print, side } = look.print
      if (top - ymin * scale + side < y || top - ymax * scale - side > y + height) continue
      const places = parts[0]!
      for (const shift of copiesIn(frame, xmin, xmax, look.reach))
        for (let i = 0; i < places.length; i += 2) {
          const px = Math.round(left + (places[i]! + shift) * scale) - side - region.x
          const py = Math.round(top - places[i + 1]! * scale) - side - y
          put(print, 2 * side, pixels, region.width, height, px, py)
        }
    }
    context.putImageData(band, region.x, y, 0, 0, region.width, height)
    yield
  }
}

/** Draws a square of pixels over others. */
function put(
  print: Uint32Array,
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
      const color = print[from + i]!
      if (!color) continue
      const below = pixels[to + i]!
      pixels[to + i] = !below || color >>> 24 === 255 ? color : over(color, below)
    }
  }
}

/**
 * Blends a color over another. Both are in the format of `ImageData`: alpha in the highest byte, and not premultiplied.
 */
function over(color: number, below: number): number {
  const alpha = color >>> 24
  const rest = ((below >>> 24) * (255 - alpha)) / 255
  const whole = alpha + rest
  const mix = (bits: number) =>
    Math.round((((color >>> bits) & 255) * alpha + ((below >>> bits) & 255) * rest) / whole) << bits
  return (mix(0) | mix(8) | mix(16) | (Math.round(whole) << 24)) >>> 0
}

/** Whether `printPlaces` can draw the shapes: many points with few looks, whose images can be read. */
export function canPrint(shapes: readonly DrawnShape[], ratio: number): boolean {
  const looks = new Set<Look>()
  for (const { kind, transform, children, look } of shapes) {
    if (kind !== 'places' || transform || children || !look?.mark) return false
    looks.add(look)
  }
  return looks.size * 10 < shapes.length && [...looks].every((look) => printOf(look, ratio))
}

function printOf(look: Look, ratio: number): Print | null {
  if (look.print === undefined || (look.print && look.print.ratio !== ratio)) {
    const canvas = markCanvas(look, ratio)
    const size = canvas.width
    try {
      const { data } = canvas.getContext('2d')!.getImageData(0, 0, size, size)
      look.print = { pixels: new Uint32Array(data.buffer), side: size / 2, ratio }
    } catch {
      // An image from another server can be shown, but not read.
      look.print = null
    }
  }
  return look.print
}

/** Draws a look's mark on a separate canvas, with its point at the center. */
export function markCanvas(look: Look, ratio: number): OffscreenCanvas {
  const side = Math.ceil(look.reach * ratio) + 1
  const canvas = new OffscreenCanvas(2 * side, 2 * side)
  // Both kinds of contexts have the same drawing methods.
  const context = canvas.getContext('2d') as unknown as CanvasRenderingContext2D
  context.translate(side, side)
  context.scale(ratio, ratio)
  context.translate(look.x, look.y)
  context.rotate(look.angle)
  look.mark!.paint(context)
  return canvas
}
