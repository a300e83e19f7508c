import ServiceFault from '../../ServiceFault'
import type Block from '../Block'
import { type Colour, colourAt, grey, numberOf, type RasterFunction, type Stage } from './RasterFunction'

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
    look: undefined,
    read: (frame) => {
      const block = input.read(frame)
      return { ...block, bands: ids.map((id) => block.bands[id]) }
    },
  }
}

/** Scales values between `Min` and `Max` to bytes. */
export const Stretch: RasterFunction = (input, given) => {
  const [least, most] = [numberOf(given.Min, input.range[0]), numberOf(given.Max, input.range[1])]
  const scale = 255 / (most - least || 1)
  return {
    bands: input.bands,
    range: [0, 255],
    look:
      input.bands.length < 3
        ? { kind: 'ramp', colours: grey, least, most }
        : { kind: 'bands', names: input.bands.slice(0, 3) },
    read: (frame) =>
      mapped(input.read(frame), 'U8', (value) => Math.max(0, Math.min(255, (value - least) * scale))),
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
    look: { kind: 'ramp', colours: grey, least: -1, most: 1 },
    read: (frame) => {
      const { bands, ...block } = input.read(frame)
      const values = Float32Array.from(bands[red], (value, index) => {
        const near = bands[infrared][index]
        return near + value ? (near - value) / (near + value) : 0
      })
      return { ...block, pixelType: 'F32', bands: [values] }
    },
  }
}

/** Colors values along a ramp from `Min` to `Max`. */
export const ColorRamp: RasterFunction = (input, given) => {
  const colours = given.Colors as Colour[]
  if (!Array.isArray(colours) || colours.length < 2 || !colours.every(isColour))
    throw new ServiceFault(400, 'The raster function needs two or more colors.')
  const [least, most] = [numberOf(given.Min, input.range[0]), numberOf(given.Max, input.range[1])]
  const table = Array.from({ length: 256 }, (_, index) => colourAt(colours, index / 255))
  const scale = 255 / (most - least || 1)
  const of = (value: number) => table[Math.max(0, Math.min(255, Math.round((value - least) * scale)))]
  return painted(input, of, { kind: 'ramp', colours, least, most })
}

/** Gives each value a color: [[value, red, green, blue], ...]. Other values become transparent. */
export const Colormap: RasterFunction = (input, given) => {
  const rows = given.Colormap as number[][]
  if (
    !Array.isArray(rows) ||
    !rows.every((row) => Array.isArray(row) && row.length === 4 && isColour(row.slice(1)))
  )
    throw new ServiceFault(400, 'The raster function needs a list of values and their colors.')
  const names = (given.Names ?? {}) as Record<string, string>
  const colours = new Map(rows.map(([value, ...colour]) => [value, colour as Colour]))
  const entries = rows.map(([value, ...colour]) => ({
    label: names[value] ?? String(value),
    colour: colour as Colour,
  }))
  return painted(input, (value) => colours.get(value), { kind: 'classes', entries })
}

function painted(input: Stage, colourOf: (value: number) => Colour | undefined, look: Stage['look']): Stage {
  return {
    bands: ['Red', 'Green', 'Blue'],
    range: [0, 255],
    look,
    read: (frame) => {
      const { bands, mask, ...block } = input.read(frame)
      const length = bands[0].length
      const result = [0, 1, 2].map(() => new Uint8Array(length))
      const shown = mask?.slice() ?? new Uint8Array(length).fill(1)
      for (let i = 0; i < length; i++) {
        const colour = shown[i] ? colourOf(bands[0][i]) : undefined
        if (colour) for (let band = 0; band < 3; band++) result[band][i] = colour[band]
        else shown[i] = 0
      }
      return { ...block, pixelType: 'U8', bands: result, mask: shown }
    },
  }
}

function mapped(block: Block, pixelType: 'U8', change: (value: number) => number): Block {
  return { ...block, pixelType, bands: block.bands.map((band) => Uint8Array.from(band, change)) }
}

const isColour = (colour: unknown) =>
  Array.isArray(colour) && colour.length === 3 && colour.every((part) => part >= 0 && part <= 255)
