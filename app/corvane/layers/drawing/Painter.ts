import { clipLine, clipRing } from './clip'
import type DrawnShape from './DrawnShape'
import { paintDots } from './dots'
import { type Frame, findWorldOffsets, toPixel } from './Frame'
import { applyFill } from './fills'
import type { Look, MarkBitmap } from './looks'
import type { Matrix } from './matrix'
import type { Box } from './paths'
import { renderMark } from './pixels'
import { applyStroke } from './strokes'

/** Shapes larger than this many pixels are clipped to the canvas and a margin around it. */
const maxUnclippedSize = 20_000

/** Draws shapes, and their copies if the map repeats the world, on a canvas that shows a frame. */
export default class Painter {
  /** Whether the context currently uses device pixels, which bitmaps need. */
  #usesDevicePixels = false

  /** With `useBitmaps`, marks are finished images: many times faster, but moved by up to half a device pixel. */
  constructor(
    private context: CanvasRenderingContext2D,
    private frame: Frame,
    private useBitmaps: boolean,
  ) {}

  /** `look` can be only a part of the shape's look, to draw the fill and outline of a large shape separately. */
  paint(shape: DrawnShape, look = shape.look): void {
    if (!look || !shape.isIn(this.frame)) return
    for (const shift of findWorldOffsets(this.frame, shape.xmin, shape.xmax, shape.reachIn(this.frame))) {
      if (shape.kind === 'points') this.#paintPoints(shape, look, shift)
      else this.#paintParts(shape, look, shift)
      if (!look.dots) continue
      this.#setTransform(shape.transform)
      paintDots(this.context, this.frame, shape, look.dots, shift)
    }
  }

  #paintPoints(shape: DrawnShape, look: Look, shift: number): void {
    const { context, frame } = this
    const { mark } = look
    if (!mark) return
    const bitmap = this.useBitmaps && ++look.useCount > 3 ? getBitmap(look, frame.ratio) : null
    const coordinates = shape.parts[0]!
    for (let i = 0; i < coordinates.length; i += 2) {
      const { x, y } = toPixel(frame, coordinates[i]! + shift, coordinates[i + 1]!)
      const child = shape.children?.[i / 2]
      if (child && !child.visible) continue
      if (bitmap && !child) {
        this.#drawBitmap(bitmap, x, y)
        continue
      }
      this.#setTransform(child?.transform ?? shape.transform)
      context.translate(x + look.x, y + look.y)
      if (look.angle) context.rotate(look.angle)
      mark.paint(context)
    }
  }

  #drawBitmap({ image, halfSize }: MarkBitmap, x: number, y: number): void {
    const { context, frame } = this
    if (!this.#usesDevicePixels) context.setTransform(1, 0, 0, 1, 0, 0)
    this.#usesDevicePixels = true
    context.drawImage(image, Math.round(x * frame.ratio) - halfSize, Math.round(y * frame.ratio) - halfSize)
  }

  #paintParts(shape: DrawnShape, look: Look, shift: number): void {
    const { context, frame } = this
    const { stroke } = look
    const isArea = shape.kind === 'polygons'
    const fill = isArea ? look.fill : null
    if (!stroke && !fill) return
    this.#setTransform(shape.transform)
    if (!shape.transform && needsClipping(shape, frame)) {
      this.#paintClipped(shape, look, shift)
      return
    }
    context.beginPath()
    for (const part of shape.parts) trace(context, frame, part, shift, isArea)
    if (fill && applyFill(context, fill, frame.ratio, toPixel(frame, shift, 0))) context.fill('evenodd')
    if (!stroke) return
    applyStroke(context, stroke)
    context.stroke()
  }

  /** Clips the shape first. Far beyond their edges, canvases draw inexactly, and dashes can take forever. */
  #paintClipped({ kind, parts }: DrawnShape, { fill, stroke }: Look, shift: number): void {
    const { context, frame } = this
    const isArea = kind === 'polygons'
    const box = getClipBox(frame, shift, 100 + (stroke?.width ?? 0))
    if (isArea && fill && applyFill(context, fill, frame.ratio, toPixel(frame, shift, 0))) {
      context.beginPath()
      for (const part of parts) trace(context, frame, clipRing(part, box), shift, true)
      context.fill('evenodd')
    }
    if (!stroke) return
    applyStroke(context, stroke)
    const period = stroke.dashes.reduce((sum, length) => sum + length, 0)
    for (const { part, start } of parts.flatMap((part) => clipLine(part, box, isArea))) {
      // Keep the dashes in place when another part of the line comes into view.
      context.lineDashOffset = period ? (start / frame.resolution) % period : 0
      context.beginPath()
      trace(context, frame, part, shift, false)
      context.stroke()
    }
    context.lineDashOffset = 0
  }

  #setTransform(matrix: Matrix | null): void {
    const { context, frame } = this
    const { ratio } = frame
    this.#usesDevicePixels = false
    if (!matrix) context.setTransform(ratio, 0, 0, ratio, 0, 0)
    else {
      const { xx, xy, yx, yy, dx, dy } = matrix
      context.setTransform(ratio * xx, ratio * yx, ratio * xy, ratio * yy, ratio * dx, ratio * dy)
    }
  }
}

function needsClipping({ xmin, ymin, xmax, ymax }: DrawnShape, { resolution }: Frame): boolean {
  return Math.max(xmax - xmin, ymax - ymin) > maxUnclippedSize * resolution
}

/** The part of a copy of the world that a frame shows, in map units, extended by `margin` pixels. */
function getClipBox({ x, y, resolution, width, height }: Frame, shift: number, margin: number): Box {
  const [dx, dy] = [(width / 2 + margin) * resolution, (height / 2 + margin) * resolution]
  return [x - shift - dx, y - dy, x - shift + dx, y + dy]
}

/** Adds a line to the path, without points that would fall on the same pixel. */
function trace(
  context: CanvasRenderingContext2D,
  frame: Frame,
  part: number[],
  shift: number,
  isClosed: boolean,
) {
  const scale = 1 / frame.resolution
  const [left, top] = [frame.width / 2 - (frame.x - shift) * scale, frame.height / 2 + frame.y * scale]
  const minStep = 0.5 / frame.ratio
  const last = part.length - 2
  let [px, py] = [Number.NaN, Number.NaN]
  for (let i = 0; i <= last; i += 2) {
    const x = left + part[i]! * scale
    const y = top - part[i + 1]! * scale
    if (i === 0) context.moveTo(x, y)
    else if (i < last && Math.abs(x - px) + Math.abs(y - py) < minStep) continue
    else context.lineTo(x, y)
    px = x
    py = y
  }
  if (isClosed) context.closePath()
}

function getBitmap(look: Look, ratio: number): MarkBitmap {
  if (look.bitmap?.ratio === ratio) return look.bitmap
  const canvas = renderMark(look, ratio)
  // A finished bitmap is drawn faster than a canvas, which might have changed.
  look.bitmap = { halfSize: canvas.width / 2, image: canvas.transferToImageBitmap(), ratio }
  return look.bitmap
}
