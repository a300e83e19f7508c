import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import { numberOf } from '../../../rules/drawing/attributes'
import {
  addHeat,
  defaultHeatColors,
  heatColorCount,
  heatRatios,
  maxHeatDistance,
  shadeLine,
  spreadHeat,
} from '../../../rules/drawing/heat'
import type { View } from '../readMap'
import type { Shape } from './shapes'
import { toCss } from './symbols'
import TimeSlice from './TimeSlice'
import type { Attributes, Color, MapSymbol, Renderer } from './types'

/** Grid cells per blur radius, unless that makes too many. Heat is interpolated between them. */
const cellsPerRadius = 3
const maxCells = 1_000_000

/** Draws the density of points, as the page does. */
export default async function paintHeat(
  context: SKRSContext2D,
  { width, height, dpi }: View,
  features: { shape: Shape; attributes: Attributes }[],
  renderer: Renderer,
) {
  const radius = Math.min(200, Math.max(1, Number(renderer.blurRadius) || 10)) * (dpi / 96)
  const cellSize = Math.max(radius / cellsPerRadius, Math.sqrt((width * height) / maxCells))
  const margin = Math.ceil((maxHeatDistance * radius) / cellSize) + 1
  const columns = Math.ceil(width / cellSize) + 2 * margin + 1
  const rows = Math.ceil(height / cellSize) + 2 * margin + 1
  const grid = { values: new Float32Array(columns * rows), columns, rows }
  for (const { shape, attributes } of features) {
    const weight = renderer.field ? Math.max(0, numberOf(renderer.field, { attributes }) ?? 0) : 1
    for (const [x, y] of shape.lines) addHeat(grid, x / cellSize + margin, y / cellSize + margin, weight)
  }
  const timeSlice = new TimeSlice()
  for (const _ of spreadHeat(grid, radius / cellSize)) if (timeSlice.isOver) await timeSlice.pause()

  const minValue = Number(renderer.minPixelIntensity) || 0
  const peak = Number(renderer.peak) || 0
  const maxValue = Number(renderer.maxPixelIntensity) || grid.values.reduce((a, b) => Math.max(a, b), peak)
  const shades = { colors: paletteOf(renderer), min: minValue, max: maxValue }
  const image = createCanvas(2 * columns, 2 * rows)
  const imageContext = image.getContext('2d')
  const data = imageContext.createImageData(image.width, image.height)
  const pixels = new Uint32Array(data.data.buffer)
  for (let y = 0; y < image.height; y++) {
    const line = pixels.subarray(y * image.width, (y + 1) * image.width)
    shadeLine(grid, shades, [0, y / 2], 0.5, line)
  }
  imageContext.putImageData(data, 0, 0)
  // The value of each pixel was read at its center.
  const offset = -(margin + 0.25) * cellSize
  context.drawImage(image, offset, offset, columns * cellSize, rows * cellSize)
}

/** The colors as pixel values, from the lowest heat to the highest. */
function paletteOf(renderer: Renderer): Uint32Array {
  const context = createCanvas(heatColorCount, 1).getContext('2d')
  fillWithHeat(context, renderer)
  return new Uint32Array(context.getImageData(0, 0, heatColorCount, 1).data.buffer)
}

/** A legend's swatch with all colors side by side. */
export function heatSymbol(renderer: Renderer): MapSymbol {
  return swatchOf((context) => fillWithHeat(context, renderer))
}

/** The colors from top to bottom, densest first, in two swatches that can be labeled separately. */
export function heatHalves(renderer: Renderer): [upper: MapSymbol, lower: MapSymbol] {
  const half = (bottom: number) =>
    swatchOf((context) => {
      context.translate(0, bottom * swatchSize)
      context.rotate(-Math.PI / 2)
      fillWithHeat(context, renderer, 2 * swatchSize)
    })
  return [half(2), half(1)]
}

const swatchSize = 48

function swatchOf(paint: (context: SKRSContext2D) => void): MapSymbol {
  const canvas = createCanvas(swatchSize, swatchSize)
  paint(canvas.getContext('2d'))
  const imageData = canvas.toBuffer('image/png').toString('base64')
  return { type: 'corvanePMS', imageData, contentType: 'image/png', width: 12, height: 12 }
}

function fillWithHeat(context: SKRSContext2D, renderer: Renderer, width = context.canvas.width) {
  const gradient = context.createLinearGradient(0, 0, width, 0)
  const hasColors = renderer.colorStops?.length || renderer.colors?.length
  for (const { ratio, color } of heatRatios<Color>(hasColors ? renderer : { colors: defaultHeatColors }))
    gradient.addColorStop(Math.min(1, Math.max(0, Number(ratio) || 0)), toCss(color))
  context.fillStyle = gradient
  context.fillRect(0, 0, width, context.canvas.height)
}
