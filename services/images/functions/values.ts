import ServiceFault from '../../ServiceFault'
import type Block from '../Block'
import { type Color, colorAt, grayscale, numberOf, type RasterFunction, type Stage } from './RasterFunction'

/** Returns the values unchanged. */
export const None: RasterFunction = (input) => input

/** Does nothing, because frames are already read at their own resolution. */
export const Resample = None

/** Selects bands by their index. */
export const ExtractBand: RasterFunction = (input, { BandIDs }) => {
  const ids = Array.isArray(BandIDs) ? BandIDs.map(Number) : [0]
  if (!ids.length || !ids.every((id) => input.bands[id]))
    throw new ServiceFault(400, 'The raster function uses bands that don’t exist.')
  return {
    ...input,
    bands: ids.map((id) => input.bands[id]),
    legend: undefined,
    read: (frame) => {
      const block = input.read(frame)
      return { ...block, bands: ids.map((id) => block.bands[id]) }
    },
  }
}

/** Scales values between `Min` and `Max` to bytes. */
export const Stretch: RasterFunction = (input, args) => {
  const [min, max] = [numberOf(args.Min, input.range[0]), numberOf(args.Max, input.range[1])]
  const scale = 255 / (max - min || 1)
  return {
    bands: input.bands,
    range: [0, 255],
    legend:
      input.bands.length < 3
        ? { kind: 'ramp', colors: grayscale, min, max }
        : { kind: 'bands', names: input.bands.slice(0, 3) },
    read: (frame) =>
      mapBands(input.read(frame), 'U8', (value) => Math.max(0, Math.min(255, (value - min) * scale))),
  }
}

/** The density of vegetation, from -1 to 1. Leaves reflect infrared light and absorb red. */
export const NDVI: RasterFunction = (input, { VisibleBandID, InfraredBandID }) => {
  const [red, infrared] = [numberOf(VisibleBandID, 0), numberOf(InfraredBandID, 3)]
  if (!input.bands[red] || !input.bands[infrared])
    throw new ServiceFault(400, 'The raster function needs a visible and an infrared band.')
  return {
    bands: ['Vegetation'],
    range: [-1, 1],
    legend: { kind: 'ramp', colors: grayscale, min: -1, max: 1 },
    read: (frame) => {
      const { bands, ...block } = input.read(frame)
      const values = Float32Array.from(bands[red], (value, index) => {
        const infraredValue = bands[infrared][index]
        return infraredValue + value ? (infraredValue - value) / (infraredValue + value) : 0
      })
      return { ...block, pixelType: 'F32', bands: [values] }
    },
  }
}

/** Colors values along a ramp from `Min` to `Max`. */
export const ColorRamp: RasterFunction = (input, args) => {
  const colors = args.Colors as Color[]
  if (!Array.isArray(colors) || colors.length < 2 || !colors.every(isColor))
    throw new ServiceFault(400, 'The raster function needs two or more colors.')
  const [min, max] = [numberOf(args.Min, input.range[0]), numberOf(args.Max, input.range[1])]
  const table = Array.from({ length: 256 }, (_, index) => colorAt(colors, index / 255))
  const scale = 255 / (max - min || 1)
  const colorOf = (value: number) => table[Math.max(0, Math.min(255, Math.round((value - min) * scale)))]
  return colorize(input, colorOf, { kind: 'ramp', colors, min, max })
}

/** Gives each value a color: [[value, red, green, blue], ...]. Other values become transparent. */
export const Colormap: RasterFunction = (input, args) => {
  const rows = args.Colormap as number[][]
  if (
    !Array.isArray(rows) ||
    !rows.every((row) => Array.isArray(row) && row.length === 4 && isColor(row.slice(1)))
  )
    throw new ServiceFault(400, 'The raster function needs a list of values and their colors.')
  const names = (args.Names ?? {}) as Record<string, string>
  const colors = new Map(rows.map(([value, ...color]) => [value, color as Color]))
  const entries = rows.map(([value, ...color]) => ({
    label: names[value] ?? String(value),
    color: color as Color,
  }))
  return colorize(input, (value) => colors.get(value), { kind: 'classes', entries })
}

function colorize(
  input: Stage,
  colorOf: (value: number) => Color | undefined,
  legend: Stage['legend'],
): Stage {
  return {
    bands: ['Red', 'Green', 'Blue'],
    range: [0, 255],
    legend,
    read: (frame) => {
      const { bands, mask, ...block } = input.read(frame)
      const length = bands[0].length
      const result = [0, 1, 2].map(() => new Uint8Array(length))
      const visible = mask?.slice() ?? new Uint8Array(length).fill(1)
      for (let i = 0; i < length; i++) {
        const color = visible[i] ? colorOf(bands[0][i]) : undefined
        if (color) for (let band = 0; band < 3; band++) result[band][i] = color[band]
        else visible[i] = 0
      }
      return { ...block, pixelType: 'U8', bands: result, mask: visible }
    },
  }
}

function mapBands(block: Block, pixelType: 'U8', change: (value: number) => number): Block {
  return { ...block, pixelType, bands: block.bands.map((band) => Uint8Array.from(band, change)) }
}

const isColor = (color: unknown) =>
  Array.isArray(color) && color.length === 3 && color.every((part) => part >= 0 && part <= 255)
