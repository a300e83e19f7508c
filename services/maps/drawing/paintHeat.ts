import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import type { View } from '../readMap'
import { numberOf } from './rendering'
import type { Shape } from './shapes'
import { css } from './symbols'
import type { Attributes, Color, MapSymbol, Renderer } from './types'

/** Cells of the grid in one blur radius, if that doesn't make too many; between them the heat is read off evenly. */
const fineness = 3
const mostCells = 1_000_000
/** Radii after which nothing is left of a point. */
const extent = 3
const shades = 256
const usualColors = [
  [255, 140, 0, 0],
  [255, 140, 0, 170],
  [225, 50, 40, 215],
  [255, 235, 130, 235],
]

interface Grid {
  values: Float32Array
  columns: number
  rows: number
}

/** Draws how densely points lie, as the page does. */
export default function paintHeat(
  context: SKRSContext2D,
  { width, height, dpi }: View,
  features: { shape: Shape; attributes: Attributes }[],
  renderer: Renderer,
) {
  const radius = Math.min(200, Math.max(1, Number(renderer.blurRadius) || 10)) * (dpi / 96)
  const cell = Math.max(radius / fineness, Math.sqrt((width * height) / mostCells))
  const margin = Math.ceil((extent * radius) / cell) + 1
  const columns = Math.ceil(width / cell) + 2 * margin + 1
  const rows = Math.ceil(height / cell) + 2 * margin + 1
  const grid = { values: new Float32Array(columns * rows), columns, rows }
  for (const { shape, attributes } of features) {
    const weight = renderer.field ? Math.max(0, numberOf(attributes, renderer.field) ?? 0) : 1
    for (const [x, y] of shape.lines) put(grid, x / cell + margin, y / cell + margin, weight)
  }
  blur(grid, radius / cell)

  const least = Number(renderer.minPixelIntensity) || 0
  const most = Number(renderer.maxPixelIntensity) || grid.values.reduce((a, b) => Math.max(a, b), 0)
  const factor = (shades - 1) / Math.max(1e-12, most - least)
  const colors = paletteOf(renderer)
  const picture = createCanvas(2 * columns, 2 * rows)
  const own = picture.getContext('2d')
  const data = own.createImageData(picture.width, picture.height)
  const pixels = new Uint32Array(data.data.buffer)
  for (let y = 0; y < picture.height; y++) {
    for (let x = 0; x < picture.width; x++) {
      const value = valueAt(grid, x / 2, y / 2)
      // Where nothing is near, the map stays as it is.
      if (value > 0)
        pixels[y * picture.width + x] =
          colors[Math.max(0, Math.min(shades - 1, Math.round((value - least) * factor)))]
    }
  }
  own.putImageData(data, 0, 0)
  // The middle of a dot is where its value was read.
  const corner = -(margin + 0.25) * cell
  context.drawImage(picture, corner, corner, columns * cell, rows * cell)
}

function valueAt({ values, columns, rows }: Grid, x: number, y: number): number {
  const [column, row] = [Math.min(columns - 2, Math.floor(x)), Math.min(rows - 2, Math.floor(y))]
  const [across, down] = [x - column, y - row]
  const at = row * columns + column
  const upper = values[at] + (values[at + 1] - values[at]) * across
  const lower = values[at + columns] + (values[at + columns + 1] - values[at + columns]) * across
  return upper + (lower - upper) * down
}

/** Shares a weight out among the four cells around a place. */
function put({ values, columns, rows }: Grid, x: number, y: number, weight: number) {
  const [column, row] = [Math.floor(x), Math.floor(y)]
  if (!(column >= 0 && row >= 0 && column <= columns - 2 && row <= rows - 2)) return
  const [across, down] = [x - column, y - row]
  const at = row * columns + column
  values[at] += weight * (1 - across) * (1 - down)
  values[at + 1] += weight * across * (1 - down)
  values[at + columns] += weight * (1 - across) * down
  values[at + columns + 1] += weight * across * down
}

/** Lets every weight spread as a bell, whose top is the weight itself. */
function blur({ values, columns, rows }: Grid, radius: number) {
  const reach = Math.ceil(extent * radius)
  const bell = Array.from({ length: reach + 1 }, (_, i) => Math.exp(-((i / radius) ** 2) / 2))
  const line = new Float32Array(Math.max(columns, rows))
  const along = (first: number, step: number, length: number) => {
    line.fill(0, 0, length)
    for (let i = 0; i < length; i++) {
      const weight = values[first + i * step]
      if (!weight) continue
      const [from, to] = [Math.max(0, i - reach), Math.min(length - 1, i + reach)]
      for (let j = from; j <= to; j++) line[j] += weight * bell[Math.abs(j - i)]
    }
    for (let i = 0; i < length; i++) values[first + i * step] = line[i]
  }
  for (let row = 0; row < rows; row++) along(row * columns, 1, columns)
  for (let column = 0; column < columns; column++) along(column, columns, rows)
}

/** The colours as pixels have them, from the lowest to the highest. */
function paletteOf(renderer: Renderer): Uint32Array {
  const context = createCanvas(shades, 1).getContext('2d')
  fillWithHeat(context, renderer)
  return new Uint32Array(context.getImageData(0, 0, shades, 1).data.buffer)
}

/** All colours side by side, as a legend shows them. */
export function heatSymbol(renderer: Renderer): MapSymbol {
  const canvas = createCanvas(48, 48)
  fillWithHeat(canvas.getContext('2d'), renderer)
  const imageData = canvas.toBuffer('image/png').toString('base64')
  return { type: 'corvanePMS', imageData, contentType: 'image/png', width: 12, height: 12 }
}

function fillWithHeat(context: SKRSContext2D, { colorStops = [], colors = [] }: Renderer) {
  const { width, height } = context.canvas
  const given: { color: Color; ratio?: number; value?: number }[] = colorStops.length
    ? colorStops
    : (colors.length ? colors : usualColors).map((color, value) => ({ color, value }))
  const [first, last] = [given[0].value ?? 0, given.at(-1)!.value ?? 0]
  const gradient = context.createLinearGradient(0, 0, width, 0)
  for (const { ratio, value = 0, color } of given) {
    const place = ratio ?? (last === first ? 0 : (value - first) / (last - first))
    gradient.addColorStop(Math.min(1, Math.max(0, Number(place) || 0)), css(color))
  }
  context.fillStyle = gradient
  context.fillRect(0, 0, width, height)
}
