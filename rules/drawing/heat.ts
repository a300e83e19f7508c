/** The distance, in blur radii, at which a point has no visible effect anymore. */
export const maxHeatDistance = 3
export const heatColorCount = 256

export const defaultHeatColors = [
  [255, 140, 0, 0],
  [255, 140, 0, 170],
  [225, 50, 40, 215],
  [255, 235, 130, 235],
]

export interface HeatColorOptions<C> {
  /** Each stop has either a ratio from 0 to 1 or a value. */
  colorStops?: { ratio?: number; value?: number; color: C }[]
  /** Evenly spaced colors, if there are no stops. */
  colors?: C[]
}

/** The colors with their ratios from 0 to 1, lowest first. */
export function heatRatios<C>({
  colorStops,
  colors = [],
}: HeatColorOptions<C>): { ratio: number; color: C }[] {
  const stops: NonNullable<typeof colorStops> = colorStops?.length
    ? colorStops
    : colors.map((color, value) => ({ color, value }))
  const [first = 0, last = 0] = [stops[0]?.value, stops.at(-1)?.value]
  const withRatios = stops.map(({ ratio, value = 0, color }) => ({
    color,
    ratio: ratio ?? (last === first ? 0 : (value - first) / (last - first)),
  }))
  const end = stops.at(-1)
  return end && (end.ratio ?? 1) !== 1 ? [...withRatios, { color: end.color, ratio: 1 }] : withRatios
}

/** Heat in a grid of cells. Values in between are interpolated. */
export interface HeatGrid {
  values: Float32Array
  columns: number
  rows: number
}

/** Divides a weight among the four cells around a point, so that it doesn't jump from one cell to the next. */
export function addHeat({ values, columns, rows }: HeatGrid, x: number, y: number, weight: number): void {
  const [column, row] = [Math.floor(x), Math.floor(y)]
  if (!(column >= 0 && row >= 0 && column <= columns - 2 && row <= rows - 2)) return
  const [dx, dy] = [x - column, y - row]
  const index = row * columns + column
  values[index]! += weight * (1 - dx) * (1 - dy)
  values[index + 1]! += weight * dx * (1 - dy)
  values[index + columns]! += weight * (1 - dx) * dy
  values[index + columns + 1]! += weight * dx * dy
}

/** Spreads each weight as a bell curve with the weight as its peak. Yields now and then, so that callers can pause. */
export function* spreadHeat({ values, columns, rows }: HeatGrid, radius: number): Generator<void> {
  const maxDistance = Math.ceil(maxHeatDistance * radius)
  const bell = Array.from({ length: maxDistance + 1 }, (_, i) => Math.exp(-((i / radius) ** 2) / 2))
  const line = new Float32Array(Math.max(columns, rows))
  const blurLine = (first: number, step: number, length: number) => {
    line.fill(0, 0, length)
    let isEmpty = true
    for (let i = 0; i < length; i++) {
      const weight = values[first + i * step]!
      if (!weight) continue
      isEmpty = false
      const [from, to] = [Math.max(0, i - maxDistance), Math.min(length - 1, i + maxDistance)]
      for (let j = from; j <= to; j++) line[j]! += weight * bell[Math.abs(j - i)]!
    }
    if (!isEmpty) for (let i = 0; i < length; i++) values[first + i * step] = line[i]!
  }
  for (let row = 0; row < rows; row++) {
    blurLine(row * columns, 1, columns)
    if (row % 32 === 31) yield
  }
  for (let column = 0; column < columns; column++) {
    blurLine(column, columns, rows)
    if (column % 32 === 31) yield
  }
}

/** Colors a line of pixels by heat, starting at a point in the grid. `step` is the distance between pixels in cells. */
export function shadeLine(
  { values, columns, rows }: HeatGrid,
  { colors, min, max }: { colors: Uint32Array; min: number; max: number },
  [x, y]: [x: number, y: number],
  step: number,
  pixels: Uint32Array,
): void {
  const factor = (heatColorCount - 1) / Math.max(1e-12, max - min)
  const row = Math.min(rows - 2, Math.floor(y))
  const dy = y - row
  for (let i = 0; i < pixels.length; i++) {
    const u = x + i * step
    const column = Math.min(columns - 2, Math.floor(u))
    const dx = u - column
    const index = row * columns + column
    const upper = values[index]! + (values[index + 1]! - values[index]!) * dx
    const lower = values[index + columns]! + (values[index + columns + 1]! - values[index + columns]!) * dx
    const value = upper + (lower - upper) * dy
    // Pixels without any heat stay transparent.
    pixels[i] =
      value <= 0 ? 0 : colors[Math.max(0, Math.min(heatColorCount - 1, Math.round((value - min) * factor)))]!
  }
}
