import {
  addHeat,
  heatColorCount,
  heatRatios,
  maxHeatDistance,
  shadeLine,
  spreadHeat,
} from 'rules/drawing/heat'
import type HeatmapRenderer from '../../renderers/HeatmapRenderer'
import type DrawnShape from './DrawnShape'
import { type Frame, findWorldOffsets, type Rectangle } from './Frame'
import type { Look } from './looks'

/** Grid cells per blur radius. Between them, values are interpolated. */
const cellsPerRadius = 3

/** Makes a look part of a heat map, in which each point affects the image as far as its heat reaches. */
export function applyHeat(look: Look, renderer: HeatmapRenderer): void {
  look.heat = renderer
  look.reach = Math.max(look.reach, maxHeatDistance * renderer.blurRadius)
}

/** Redraws a region of a canvas as a heat map of points. Yields between parts of the work. */
export function* paintHeat(
  context: CanvasRenderingContext2D,
  frame: Frame,
  shapes: readonly DrawnShape[],
  renderer: HeatmapRenderer,
  region: Rectangle,
): Generator<void> {
  // In device pixels.
  const cellSize = (renderer.blurRadius * frame.ratio) / cellsPerRadius
  const margin = maxHeatDistance * cellsPerRadius + 1
  const columns = Math.ceil(region.width / cellSize) + 2 * margin + 1
  const rows = Math.ceil(region.height / cellSize) + 2 * margin + 1
  const grid = { values: new Float32Array(columns * rows), columns, rows }
  const scale = frame.ratio / frame.resolution / cellSize
  const left = ((frame.width * frame.ratio) / 2 - region.x) / cellSize + margin - frame.x * scale
  const top = ((frame.height * frame.ratio) / 2 - region.y) / cellSize + margin + frame.y * scale
  let count = 0
  for (const { parts, xmin, xmax, graphic } of shapes) {
    if (++count % 2048 === 0) yield
    const weight = renderer.weightOf(graphic)
    if (!weight) continue
    const coordinates = parts[0] ?? []
    for (const shift of findWorldOffsets(frame, xmin, xmax, maxHeatDistance * renderer.blurRadius))
      for (let i = 0; i < coordinates.length; i += 2)
        addHeat(grid, left + (coordinates[i]! + shift) * scale, top - coordinates[i + 1]! * scale, weight)
  }
  yield* spreadHeat(grid, cellsPerRadius)

  let maxValue = 0
  for (const value of grid.values) if (value > maxValue) maxValue = value
  const [min, max] = [renderer.minPixelIntensity, renderer.updatePeak(frame.resolution, maxValue)]
  const shades = { colors: paletteOf(renderer), min, max }
  const band = new ImageData(region.width, 32)
  const pixels = new Uint32Array(band.data.buffer)
  for (let y = 0; y < region.height; y += band.height) {
    const height = Math.min(band.height, region.height - y)
    for (let row = 0; row < height; row++) {
      const line = pixels.subarray(row * region.width, (row + 1) * region.width)
      const start: [number, number] = [0.5 / cellSize + margin, (y + row + 0.5) / cellSize + margin]
      shadeLine(grid, shades, start, 1 / cellSize, line)
    }
    context.putImageData(band, region.x, region.y + y, 0, 0, region.width, height)
    yield
  }
}

const palettes = new WeakMap<HeatmapRenderer, Uint32Array>()

/** The colors as pixel values, from the lowest heat to the highest. */
function paletteOf(renderer: HeatmapRenderer): Uint32Array {
  const cached = palettes.get(renderer)
  if (cached) return cached
  const canvas = new OffscreenCanvas(heatColorCount, 1)
  const context = canvas.getContext('2d')!
  const gradient = context.createLinearGradient(0, 0, heatColorCount, 0)
  for (const { ratio, color } of heatRatios(renderer))
    gradient.addColorStop(Math.min(1, Math.max(0, ratio)), color.toCss(true))
  context.fillStyle = gradient
  context.fillRect(0, 0, heatColorCount, 1)
  const palette = new Uint32Array(context.getImageData(0, 0, heatColorCount, 1).data.buffer)
  palettes.set(renderer, palette)
  return palette
}
