import type HeatmapRenderer from '../../renderers/HeatmapRenderer'
import { heatRatios } from '../../renderers/HeatmapRenderer'
import type DrawnShape from './DrawnShape'
import { copiesIn, type Frame, type Rectangle } from './Frame'
import type { Look } from './looks'

/** Cells of the grid in one blur radius; between them the heat is read off evenly. */
const fineness = 3
/** Radii after which nothing is left of a point. */
const extent = 3
const shades = 256

/** A place that adds to the heat around it changes the picture as far as that goes. */
export function takeHeat(look: Look, heat: HeatmapRenderer): void {
  look.heat = heat
  look.reach = Math.max(look.reach, extent * heat.blurRadius)
}

/** Draws a region of a canvas anew, by how densely points lie. It yields when some of the work is done. */
export function* paintHeat(
  context: CanvasRenderingContext2D,
  frame: Frame,
  shapes: readonly DrawnShape[],
  heat: HeatmapRenderer,
  region: Rectangle,
): Generator<void> {
  // Device pixels.
  const cell = (heat.blurRadius * frame.ratio) / fineness
  const margin = extent * fineness + 1
  const columns = Math.ceil(region.width / cell) + 2 * margin + 1
  const rows = Math.ceil(region.height / cell) + 2 * margin + 1
  const grid = new Float32Array(columns * rows)
  const scale = frame.ratio / frame.resolution / cell
  const left = ((frame.width * frame.ratio) / 2 - region.x) / cell + margin - frame.x * scale
  const top = ((frame.height * frame.ratio) / 2 - region.y) / cell + margin + frame.y * scale
  let count = 0
  for (const { parts, xmin, xmax, graphic } of shapes) {
    if (++count % 2048 === 0) yield
    const weight = heat.weightOf(graphic)
    if (!weight) continue
    const places = parts[0] ?? []
    for (const shift of copiesIn(frame, xmin, xmax, extent * heat.blurRadius))
      for (let i = 0; i < places.length; i += 2)
        put(grid, columns, rows, left + (places[i]! + shift) * scale, top - places[i + 1]! * scale, weight)
  }
  yield* blur(grid, columns, rows)

  let seen = 0
  for (const value of grid) if (value > seen) seen = value
  const least = heat.minPixelIntensity
  const factor = (shades - 1) / Math.max(1e-12, heat.peakAt(frame.resolution, seen) - least)
  const colors = paletteOf(heat)
  const band = new ImageData(region.width, 32)
  const pixels = new Uint32Array(band.data.buffer)
  for (let y = 0; y < region.height; y += band.height) {
    const height = Math.min(band.height, region.height - y)
    for (let row = 0; row < height; row++) {
      const v = (y + row + 0.5) / cell + margin
      const above = Math.floor(v) * columns
      const down = v - Math.floor(v)
      for (let x = 0; x < region.width; x++) {
        const u = (x + 0.5) / cell + margin
        const column = Math.floor(u)
        const across = u - column
        const at = above + column
        const upper = grid[at]! + (grid[at + 1]! - grid[at]!) * across
        const lower = grid[at + columns]! + (grid[at + columns + 1]! - grid[at + columns]!) * across
        const value = upper + (lower - upper) * down
        // Where nothing is near, the map stays as it is.
        pixels[row * region.width + x] =
          value <= 0 ? 0 : colors[Math.max(0, Math.min(shades - 1, Math.round((value - least) * factor)))]!
      }
    }
    context.putImageData(band, region.x, region.y + y, 0, 0, region.width, height)
    yield
  }
}

/** Shares a weight out among the four cells around a place, so that it doesn't jump from one to the next. */
function put(grid: Float32Array, columns: number, rows: number, x: number, y: number, weight: number): void {
  const [column, row] = [Math.floor(x), Math.floor(y)]
  if (column < 0 || row < 0 || column > columns - 2 || row > rows - 2) return
  const [across, down] = [x - column, y - row]
  const at = row * columns + column
  grid[at]! += weight * (1 - across) * (1 - down)
  grid[at + 1]! += weight * across * (1 - down)
  grid[at + columns]! += weight * (1 - across) * down
  grid[at + columns + 1]! += weight * across * down
}

/** Lets every weight spread as a bell, whose top is the weight itself. */
function* blur(grid: Float32Array, columns: number, rows: number): Generator<void> {
  const reach = extent * fineness
  const bell = Array.from({ length: reach + 1 }, (_, i) => Math.exp(-((i / fineness) ** 2) / 2))
  const line = new Float32Array(Math.max(columns, rows))
  const along = (first: number, step: number, length: number) => {
    line.fill(0, 0, length)
    let isEmpty = true
    for (let i = 0; i < length; i++) {
      const weight = grid[first + i * step]!
      if (!weight) continue
      isEmpty = false
      const [from, to] = [Math.max(0, i - reach), Math.min(length - 1, i + reach)]
      for (let j = from; j <= to; j++) line[j]! += weight * bell[Math.abs(j - i)]!
    }
    if (!isEmpty) for (let i = 0; i < length; i++) grid[first + i * step] = line[i]!
  }
  for (let row = 0; row < rows; row++) {
    along(row * columns, 1, columns)
    if (row % 32 === 31) yield
  }
  for (let column = 0; column < columns; column++) {
    along(column, columns, rows)
    if (column % 32 === 31) yield
  }
}

const palettes = new WeakMap<HeatmapRenderer, Uint32Array>()

/** The colours as pixels have them, from the lowest to the highest. */
function paletteOf(heat: HeatmapRenderer): Uint32Array {
  const known = palettes.get(heat)
  if (known) return known
  const canvas = new OffscreenCanvas(shades, 1)
  const context = canvas.getContext('2d')!
  const gradient = context.createLinearGradient(0, 0, shades, 0)
  for (const { ratio, color } of heatRatios(heat))
    gradient.addColorStop(Math.min(1, Math.max(0, ratio)), color.toCss(true))
  context.fillStyle = gradient
  context.fillRect(0, 0, shades, 1)
  const palette = new Uint32Array(context.getImageData(0, 0, shades, 1).data.buffer)
  palettes.set(heat, palette)
  return palette
}
