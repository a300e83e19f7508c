import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import { numberOf } from '../../../rules/drawing/attributes'
import { dotsInSwatch, isInside, scatter } from '../../../rules/drawing/dots'
import type { View } from '../readMap'
import { boundsOf, type Shape } from './shapes'
import { toCss } from './symbols'
import type { Attributes, Color, MapSymbol, Renderer } from './types'

/** How many sides of areas the dots can be compared with. A request can ask for any number of dots. */
const maxSides = 500_000_000

/** The size of a legend's swatch, in pixels on the screen. */
const swatchSize = 16

/** A legend's swatch with dots of one color. */
export function dotSymbol({ dotSize, legendOptions }: Renderer, color: Color): MapSymbol {
  // Enlarged, so that it is sharp in print, too.
  const canvas = createCanvas(4 * swatchSize, 4 * swatchSize)
  const context = canvas.getContext('2d')
  context.scale(4, 4)
  context.fillStyle = toCss(color)
  const size = Number(dotSize) || 2
  for (const [x, y] of dotsInSwatch(swatchSize, size, legendOptions?.dotCoverage)) {
    context.beginPath()
    context.arc(x, y, size / 2, 0, 2 * Math.PI)
    context.fill()
  }
  const imageData = canvas.toBuffer('image/png').toString('base64')
  return { type: 'corvanePMS', imageData, contentType: 'image/png', width: 12, height: 12 }
}

/** Scatters dots over areas, one for each `dotValue` and with a color for each field, as the page does. */
export default function paintDots(
  context: SKRSContext2D,
  { dpi }: View,
  features: { shape: Shape; attributes: Attributes }[],
  { fields = [], dotValue, dotSize }: Renderer,
) {
  const radius = ((Number(dotSize) || 2) * dpi) / 96 / 2
  let comparedSides = 0
  for (const { shape, attributes } of features) {
    const { lines } = shape
    const sideCount = lines.reduce((sum, line) => sum + line.length / 2, 0)
    const counts = fields.map(({ name }) =>
      Math.max(0, Math.round((numberOf(name, { attributes }) ?? 0) / (Number(dotValue) || 1))),
    )
    const [xmin, ymax, xmax, ymin] = boundsOf(lines)
    const dots = scatter(counts, { xmin, ymin, xmax, ymax }, (x, y) => {
      comparedSides += sideCount
      if (comparedSides > maxSides) throw new RangeError('The layer has too many dots.')
      return isInside(lines, x, y)
    })
    for (const [index, coordinates] of dots.entries()) {
      context.beginPath()
      for (let i = 0; i < coordinates.length; i += 2) {
        context.moveTo(coordinates[i] + radius, coordinates[i + 1])
        context.arc(coordinates[i], coordinates[i + 1], radius, 0, 2 * Math.PI)
      }
      context.fillStyle = toCss(fields[index].color)
      context.fill()
    }
  }
}
