import { clipLine, clipRing } from './clip'
import type DrawnShape from './DrawnShape'
import { paintDots } from './dots'
import { copiesIn, type Frame, pixelOf } from './Frame'
import { useFill } from './fills'
import type { Look, Stamp } from './looks'
import type { Matrix } from './matrix'
import type { Box } from './paths'
import { markCanvas } from './pixels'
import { useStroke } from './strokes'

/** Shapes larger than this many pixels are clipped to the canvas and a margin around it. */
const vast = 20_000

/** Draws shapes, and their copies if the map repeats the world, on a canvas that shows a frame. */
export default class Painter {
  /** Whether the context currently uses device pixels, which stamps need. */
  #isPlain = false

  /** With `stamps`, marks are finished images: many times faster, but moved by up to half a device pixel. */
  constructor(
    private context: CanvasRenderingContext2D,
    private frame: Frame,
    private stamps: boolean,
  ) {}

  /** `look` can be only a part of the shape's look, to draw the fill and outline of a large shape separately. */
  paint(shape: DrawnShape, look = shape.look): void {
    if (!look || !shape.isIn(this.frame)) return
    for (const shift of copiesIn(this.frame, shape.xmin, shape.xmax, shape.reachIn(this.frame))) {
      if (shape.kind === 'places') this.#paintPlaces(shape, look, shift)
      else this.#paintParts(shape, look, shift)
      if (!look.dots) continue
      this.#place(shape.transform)
      paintDots(this.context, this.frame, shape, look.dots, shift)
    }
  }

  #paintPlaces(shape: DrawnShape, look: Look, shift: number): void {
    const { context, frame } = this
    const { mark } = look
    if (!mark) return
    const stamp = this.stamps && ++look.uses > 3 ? stampOf(look, frame.ratio) : null
    const places = shape.parts[0]!
    for (let i = 0; i < places.length; i += 2) {
      const { x, y } = pixelOf(frame, places[i]! + shift, places[i + 1]!)
      const own = shape.children?.[i / 2]
      if (own && !own.visible) continue
      if (stamp && !own) {
        this.#stamp(stamp, x, y)
        continue
      }
      this.#place(own?.transform ?? shape.transform)
      context.translate(x + look.x, y + look.y)
      if (look.angle) context.rotate(look.angle)
      mark.paint(context)
    }
  }

  #stamp({ image, side }: Stamp, x: number, y: number): void {
    const { context, frame } = this
    if (!this.#isPlain) context.setTransform(1, 0, 0, 1, 0, 0)
    this.#isPlain = true
    context.drawImage(image, Math.round(x * frame.ratio) - side, Math.round(y * frame.ratio) - side)
  }

  #paintParts(shape: DrawnShape, look: Look, shift: number): void {
    const { context, frame } = this
    const { stroke } = look
    const isArea = shape.kind === 'areas'
    const fill = isArea ? look.fill : null
    if (!stroke && !fill) return
    this.#place(shape.transform)
    if (!shape.transform && isVast(shape, frame)) {
      this.#paintVast(shape, look, shift)
      return
    }
    context.beginPath()
    for (const part of shape.parts) trace(context, frame, part, shift, isArea)
    if (fill && useFill(context, fill, frame.ratio, pixelOf(frame, shift, 0))) context.fill('evenodd')
    if (!stroke) return
    useStroke(context, stroke)
    context.stroke()
  }

  /** Clips the shape first. Far beyond their edges, canvases draw inexactly, and dashes can take forever. */
  #paintVast({ kind, parts }: DrawnShape, { fill, stroke }: Look, shift: number): void {
    const { context, frame } = this
    const isArea = kind === 'areas'
    const box = boxAround(frame, shift, 100 + (stroke?.width ?? 0))
    if (isArea && fill && useFill(context, fill, frame.ratio, pixelOf(frame, shift, 0))) {
      context.beginPath()
      for (const part of parts) trace(context, frame, clipRing(part, box), shift, true)
      context.fill('evenodd')
    }
    if (!stroke) return
    useStroke(context, stroke)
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

  #place(matrix: Matrix | null): void {
    const { context, frame } = this
    const { ratio } = frame
    this.#isPlain = false
    if (!matrix) context.setTransform(ratio, 0, 0, ratio, 0, 0)
    else {
      const { xx, xy, yx, yy, dx, dy } = matrix
      context.setTransform(ratio * xx, ratio * yx, ratio * xy, ratio * yy, ratio * dx, ratio * dy)
    }
  }
}

function isVast({ xmin, ymin, xmax, ymax }: DrawnShape, { resolution }: Frame): boolean {
  return Math.max(xmax - xmin, ymax - ymin) > vast * resolution
}

/** The part of a copy of the world that a frame shows, in map units, extended by `rim` pixels. */
function boxAround({ x, y, resolution, width, height }: Frame, shift: number, rim: number): Box {
  const [dx, dy] = [(width / 2 + rim) * resolution, (height / 2 + rim) * resolution]
  return [x - shift - dx, y - dy, x - shift + dx, y + dy]
}

/** Adds a line to the path, without points that would fall on the same pixel. */
function trace(
  context: CanvasRenderingContext2D,
  frame: Frame,
  part: number[],
  shift: number,
  close: boolean,
) {
  const scale = 1 / frame.resolution
  const [left, top] = [frame.width / 2 - (frame.x - shift) * scale, frame.height / 2 + frame.y * scale]
  const least = 0.5 / frame.ratio
  const last = part.length - 2
  let [px, py] = [Number.NaN, Number.NaN]
  for (let i = 0; i <= last; i += 2) {
    const x = left + part[i]! * scale
    const y = top - part[i + 1]! * scale
    if (i === 0) context.moveTo(x, y)
    else if (i < last && Math.abs(x - px) + Math.abs(y - py) < least) continue
    else context.lineTo(x, y)
    px = x
    py = y
  }
  if (close) context.closePath()
}

function stampOf(look: Look, ratio: number): Stamp {
  if (look.stamp?.ratio === ratio) return look.stamp
  const canvas = markCanvas(look, ratio)
  // A finished bitmap is drawn faster than a canvas, which might have changed.
  look.stamp = { side: canvas.width / 2, image: canvas.transferToImageBitmap(), ratio }
  return look.stamp
}
