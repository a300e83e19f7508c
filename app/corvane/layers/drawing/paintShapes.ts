import type DrawnShape from './DrawnShape'
import type { Frame, Rectangle } from './Frame'
import { paintHeat } from './heat'
import Painter from './Painter'
import { canDrawPoints, drawPoints } from './pixels'

/** How many coordinates are drawn before the generator yields. */
const batchSize = 500

/**
 * Redraws shapes in a region of a canvas, in their order. Yields between parts of the work, so that many shapes can be
 * drawn over several frames of the page.
 */
export default function* paintShapes(
  context: CanvasRenderingContext2D,
  frame: Frame,
  shapes: readonly DrawnShape[],
  region: Rectangle,
): Generator<void> {
  const heat = shapes.find(({ look }) => look?.heat)?.look?.heat
  if (heat) {
    const isInHeatmap = ({ look }: DrawnShape) => look?.heat === heat
    yield* paintHeat(context, frame, shapes.filter(isInHeatmap), heat, region)
    // Draw other shapes, such as selected ones, on top of the heat map.
    shapes = shapes.filter((shape) => !isInHeatmap(shape))
  } else if (canDrawPoints(shapes, frame.ratio)) {
    yield* drawPoints(context, frame, shapes, region)
    return
  }
  const { x, y, width, height } = region
  context.save()
  context.setTransform(1, 0, 0, 1, 0, 0)
  context.beginPath()
  context.rect(x, y, width, height)
  context.clip()
  if (!heat) context.clearRect(x, y, width, height)
  try {
    const painter = new Painter(context, frame, true)
    let count = 0
    for (const shape of shapes) {
      const { look } = shape
      if (shape.coordinateCount > batchSize && look?.fill && look.stroke) {
        painter.paint(shape, { ...look, stroke: null, dots: undefined })
        yield
        painter.paint(shape, { ...look, fill: null })
      } else painter.paint(shape)
      count += shape.coordinateCount
      if (count < batchSize) continue
      count = 0
      yield
    }
  } finally {
    context.restore()
  }
}
