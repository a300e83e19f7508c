import { isInside, scatter } from 'rules/drawing/dots'
import type DotDensityRenderer from '../../renderers/DotDensityRenderer'
import type DrawnShape from './DrawnShape'
import { type Frame, toPixel } from './Frame'

export function paintDots(
  context: CanvasRenderingContext2D,
  frame: Frame,
  shape: DrawnShape,
  renderer: DotDensityRenderer,
  shift: number,
): void {
  const { fields, dotSize } = renderer
  shape.dots ??= scatter(renderer.countsOf(shape.graphic), shape, (x, y) => isInside(shape.parts, x, y))
  for (const [index, coordinates] of shape.dots.entries()) {
    context.beginPath()
    for (let i = 0; i < coordinates.length; i += 2) {
      const { x, y } = toPixel(frame, coordinates[i]! + shift, coordinates[i + 1]!)
      if (x < -dotSize || y < -dotSize || x > frame.width + dotSize || y > frame.height + dotSize) continue
      context.moveTo(x + dotSize / 2, y)
      context.arc(x, y, dotSize / 2, 0, 2 * Math.PI)
    }
    context.fillStyle = fields[index]!.color.toCss(true)
    context.fill()
  }
}
