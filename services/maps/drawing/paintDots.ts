import type { SKRSContext2D } from '@napi-rs/canvas'
import { numberOf } from '../../../rules/drawing/attributes'
import { isInside, scatter } from '../../../rules/drawing/dots'
import type { View } from '../readMap'
import { boundsOf, type Shape } from './shapes'
import { css } from './symbols'
import type { Attributes, Renderer } from './types'

/** Sides of areas that all these places are held against. A request may want any number of dots. */
const mostSides = 500_000_000

/** Scatters a dot over an area for so many of something, each field in its own colour, as the page does. */
export default function paintDots(
  context: SKRSContext2D,
  { dpi }: View,
  features: { shape: Shape; attributes: Attributes }[],
  { fields = [], dotValue, dotSize }: Renderer,
) {
  const radius = ((Number(dotSize) || 2) * dpi) / 96 / 2
  let sides = 0
  for (const { shape, attributes } of features) {
    const { lines } = shape
    const length = lines.reduce((sum, line) => sum + line.length / 2, 0)
    const counts = fields.map(({ name }) =>
      Math.max(0, Math.round((numberOf(name, { attributes }) ?? 0) / (Number(dotValue) || 1))),
    )
    const [xmin, ymax, xmax, ymin] = boundsOf(lines)
    const dots = scatter(counts, { xmin, ymin, xmax, ymax }, (x, y) => {
      sides += length
      if (sides > mostSides) throw new RangeError('The layer has too many dots.')
      return isInside(lines, x, y)
    })
    for (const [index, places] of dots.entries()) {
      context.beginPath()
      for (let i = 0; i < places.length; i += 2) {
        context.moveTo(places[i] + radius, places[i + 1])
        context.arc(places[i], places[i + 1], radius, 0, 2 * Math.PI)
      }
      context.fillStyle = css(fields[index].color)
      context.fill()
    }
  }
}
