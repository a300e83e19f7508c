import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import { numberOf } from '../../../rules/drawing/attributes'
import {
  addHeat,
  heatRatios,
  heatReach,
  heatShades,
  shadeLine,
  spreadHeat,
  usualHeat,
} from '../../../rules/drawing/heat'
import type { View } from '../readMap'
import type { Shape } from './shapes'
import { css } from './symbols'
import Turn from './Turn'
import type { Attributes, Color, MapSymbol, Renderer } from './types'

/** Grid cells per blur radius, unless that makes too many. Heat is interpolated between them. */
const fineness = 3
const mostCells = 1_000_000

/** Draws the density of points, as the page does. */
export default async function paintHeat(
  context: SKRSContext2D,
  { width, height, dpi }: View,
  features: { shape: Shape; attributes: Attributes }[],
  renderer: Renderer,
) {
  const radius = Math.min(200, Math.max(1, Number(renderer.blurRadius) || 10)) * (dpi / 96)
  const cell = Math.max(radius / fineness, Math.sqrt((width * height) / mostCells))
  const margin = Math.ceil((heatReach * radius) / cell) + 1
  const columns = Math.ceil(width / cell) + 2 * margin + 1
  const rows = Math.ceil(height / cell) + 2 * margin + 1
  const grid = { values: new Float32Array(columns * rows), columns, rows }
  for (const { shape, attributes } of features) {
    const weight = renderer.field ? Math.max(0, numberOf(renderer.field, { attributes }) ?? 0) : 1
    for (const [x, y] of shape.lines) addHeat(grid, x / cell + margin, y / cell + margin, weight)
  }
  const turn = new Turn()
  for (const _ of spreadHeat(grid, radius / cell)) if (turn.isOver) await turn.rest()

  const least = Number(renderer.minPixelIntensity) || 0
  const most = Number(renderer.maxPixelIntensity) || grid.values.reduce((a, b) => Math.max(a, b), 0)
  const shades = { colors: paletteOf(renderer), least, most }
  const picture = createCanvas(2 * columns, 2 * rows)
  const own = picture.getContext('2d')
  const data = own.createImageData(picture.width, picture.height)
  const pixels = new Uint32Array(data.data.buffer)
  for (let y = 0; y < picture.height; y++) {
    const line = pixels.subarray(y * picture.width, (y + 1) * picture.width)
    shadeLine(grid, shades, [0, y / 2], 0.5, line)
  }
  own.putImageData(data, 0, 0)
  // The value of each pixel was read at its center.
  const corner = -(margin + 0.25) * cell
  context.drawImage(picture, corner, corner, columns * cell, rows * cell)
}

/** The colors as pixel values, from the lowest heat to the highest. */
function paletteOf(renderer: Renderer): Uint32Array {
  const context = createCanvas(heatShades, 1).getContext('2d')
  fillWithHeat(context, renderer)
  return new Uint32Array(context.getImageData(0, 0, heatShades, 1).data.buffer)
}

/** A legend's swatch with all colors side by side. */
export function heatSymbol(renderer: Renderer): MapSymbol {
  return swatchOf((context) => fillWithHeat(context, renderer))
}

/** The colors from top to bottom, densest first, in two swatches that can be labeled separately. */
export function heatHalves(renderer: Renderer): [upper: MapSymbol, lower: MapSymbol] {
  const half = (bottom: number) =>
    swatchOf((context) => {
      context.translate(0, bottom * side)
      context.rotate(-Math.PI / 2)
      fillWithHeat(context, renderer, 2 * side)
    })
  return [half(2), half(1)]
}

const side = 48

function swatchOf(paint: (context: SKRSContext2D) => void): MapSymbol {
  const canvas = createCanvas(side, side)
  paint(canvas.getContext('2d'))
  const imageData = canvas.toBuffer('image/png').toString('base64')
  return { type: 'corvanePMS', imageData, contentType: 'image/png', width: 12, height: 12 }
}

function fillWithHeat(context: SKRSContext2D, renderer: Renderer, width = context.canvas.width) {
  const gradient = context.createLinearGradient(0, 0, width, 0)
  const hasColors = renderer.colorStops?.length || renderer.colors?.length
  for (const { ratio, color } of heatRatios<Color>(hasColors ? renderer : { colors: usualHeat }))
    gradient.addColorStop(Math.min(1, Math.max(0, Number(ratio) || 0)), css(color))
  context.fillStyle = gradient
  context.fillRect(0, 0, width, context.canvas.height)
}
