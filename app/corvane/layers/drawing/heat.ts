import { addHeat, heatRatios, heatReach, heatShades, shadeLine, spreadHeat } from 'rules/drawing/heat'
import type HeatmapRenderer from '../../renderers/HeatmapRenderer'
import type DrawnShape from './DrawnShape'
import { copiesIn, type Frame, type Rectangle } from './Frame'
import type { Look } from './looks'

/** Grid cells per blur radius. Between them, values are interpolated. */
const fineness = 3

/** Makes a look part of a heat map, in which each point affects the image as far as its heat reaches. */
export function takeHeat(look: Look, heat: HeatmapRenderer): void {
  look.heat = heat
  look.reach = Math.max(look.reach, heatReach * heat.blurRadius)
}

/** Redraws a region of a canvas as a heat map of points. Yields between parts of the work. */
export function* paintHeat(
  context: CanvasRenderingContext2D,
  frame: Frame,
  shapes: readonly DrawnShape[],
  heat: HeatmapRenderer,
  region: Rectangle,
): Generator<void> {
  // In device pixels.
  const cell = (heat.blurRadius * frame.ratio) / fineness
  const margin = heatReach * fineness + 1
  const columns = Math.ceil(region.width / cell) + 2 * margin + 1
  const rows = Math.ceil(region.height / cell) + 2 * margin + 1
  const grid = { values: new Float32Array(columns * rows), columns, rows }
  const scale = frame.ratio / frame.resolution / cell
  const left = ((frame.width * frame.ratio) / 2 - region.x) / cell + margin - frame.x * scale
  const top = ((frame.height * frame.ratio) / 2 - region.y) / cell + margin + frame.y * scale
  let count = 0
  for (const { parts, xmin, xmax, graphic } of shapes) {
    if (++count % 2048 === 0) yield
    const weight = heat.weightOf(graphic)
    if (!weight) continue
    const places = parts[0] ?? []
    for (const shift of copiesIn(frame, xmin, xmax, heatReach * heat.blurRadius))
      for (let i = 0; i < places.length; i += 2)
        addHeat(grid, left + (places[i]! + shift) * scale, top - places[i + 1]! * scale, weight)
  }
  yield* spreadHeat(grid, fineness)

  let seen = 0
  for (const value of grid.values) if (value > seen) seen = value
  const [least, most] = [heat.minPixelIntensity, heat.peakAt(frame.resolution, seen)]
  const shades = { colors: paletteOf(heat), least, most }
  const band = new ImageData(region.width, 32)
  const pixels = new Uint32Array(band.data.buffer)
  for (let y = 0; y < region.height; y += band.height) {
    const height = Math.min(band.height, region.height - y)
    for (let row = 0; row < height; row++) {
      const line = pixels.subarray(row * region.width, (row + 1) * region.width)
      const place: [number, number] = [0.5 / cell + margin, (y + row + 0.5) / cell + margin]
      shadeLine(grid, shades, place, 1 / cell, line)
    }
    context.putImageData(band, region.x, region.y + y, 0, 0, region.width, height)
    yield
  }
}

const palettes = new WeakMap<HeatmapRenderer, Uint32Array>()

/** The colors as pixel values, from the lowest heat to the highest. */
function paletteOf(heat: HeatmapRenderer): Uint32Array {
  const known = palettes.get(heat)
  if (known) return known
  const canvas = new OffscreenCanvas(heatShades, 1)
  const context = canvas.getContext('2d')!
  const gradient = context.createLinearGradient(0, 0, heatShades, 0)
  for (const { ratio, color } of heatRatios(heat))
    gradient.addColorStop(Math.min(1, Math.max(0, ratio)), color.toCss(true))
  context.fillStyle = gradient
  context.fillRect(0, 0, heatShades, 1)
  const palette = new Uint32Array(context.getImageData(0, 0, heatShades, 1).data.buffer)
  palettes.set(heat, palette)
  return palette
}
