import type Block from '../Block'
import { addMargin, groundPixelSize } from '../Frame'
import { type Color, grayscale, type LegendInfo, numberOf, type RasterFunction } from './RasterFunction'

/** Calls `visit` for every pixel of a frame with its slopes to the east and north, and its value. */
type ForEachPixel = (visit: (index: number, east: number, north: number, value: number) => void) => void

/** Creates a raster function that computes with the slopes of an elevation band. */
function createSurfaceFunction(
  type: Block['pixelType'],
  bandCount: number,
  compute: (
    forEachPixel: ForEachPixel,
    bands: Block['bands'],
    args: Record<string, unknown>,
    range: [number, number],
  ) => void,
  describe: (
    args: Record<string, unknown>,
    range: [number, number],
  ) => { bands: string[]; range: [number, number]; legend?: LegendInfo },
): RasterFunction {
  return (input, args) => ({
    ...describe(args, input.range),
    read: (frame) => {
      const { bands: heights, mask, width: rowLength } = input.read(addMargin(frame))
      const { width, height } = frame
      const distance = 2 * groundPixelSize(frame)
      const [values] = heights
      const ArrayType = type === 'F32' ? Float32Array : Uint8Array
      const bands = Array.from({ length: bandCount }, () => new ArrayType(width * height))
      const innerMask = mask && new Uint8Array(width * height)
      const valueAt = (index: number, fallback: number) => (mask && !mask[index] ? fallback : values[index])
      compute(
        (visit) => {
          for (let row = 0; row < height; row++) {
            for (let column = 0; column < width; column++) {
              const center = (row + 1) * rowLength + column + 1
              const index = row * width + column
              if (innerMask) innerMask[index] = mask[center]
              const value = values[center]
              const east = (valueAt(center + 1, value) - valueAt(center - 1, value)) / distance
              const north =
                (valueAt(center - rowLength, value) - valueAt(center + rowLength, value)) / distance
              visit(index, east, north, value)
            }
          }
        },
        bands,
        args,
        input.range,
      )
      return { width, height, pixelType: type, bands, mask: innerMask }
    },
  })
}

/** Returns a function for how much light falls on a slope, from 0 to 1. */
function createLighting({ Azimuth, Altitude, ZFactor }: Record<string, unknown>) {
  const azimuth = (numberOf(Azimuth, 315) * Math.PI) / 180
  const altitude = (numberOf(Altitude, 45) * Math.PI) / 180
  const factor = numberOf(ZFactor, 1)
  const [x, y, z] = [
    Math.sin(azimuth) * Math.cos(altitude),
    Math.cos(azimuth) * Math.cos(altitude),
    Math.sin(altitude),
  ]
  return (east: number, north: number) => {
    const [a, b] = [east * factor, north * factor]
    return Math.max(0, (z - a * x - b * y) / Math.sqrt(1 + a * a + b * b))
  }
}

export const Hillshade = createSurfaceFunction(
  'U8',
  1,
  (forEachPixel, [band], args) => {
    const light = createLighting(args)
    forEachPixel((index, east, north) => {
      band[index] = 255 * light(east, north)
    })
  },
  () => ({
    bands: ['Hillshade'],
    range: [0, 255],
    legend: { kind: 'ramp', colors: grayscale, min: 0, max: 255 },
  }),
)

/** The steepness of the ground in degrees. */
export const Slope = createSurfaceFunction(
  'F32',
  1,
  (forEachPixel, [band]) =>
    forEachPixel((index, east, north) => {
      band[index] = (Math.atan(Math.hypot(east, north)) * 180) / Math.PI
    }),
  () => ({ bands: ['Slope'], range: [0, 90], legend: { kind: 'ramp', colors: grayscale, min: 0, max: 90 } }),
)

const heightColors: Color[] = [
  [116, 166, 128],
  [190, 205, 150],
  [236, 222, 172],
  [214, 158, 112],
  [166, 92, 84],
  [250, 244, 240],
]

/** Elevation as colors, lit from the northwest. */
export const ShadedRelief = createSurfaceFunction(
  'U8',
  3,
  (forEachPixel, bands, args, range) => {
    const light = createLighting(args)
    const flatLight = light(0, 0)
    const [min, max] = rangeIn(args, range)
    forEachPixel((index, east, north, value) => {
      const position =
        (Math.max(0, Math.min(1, (value - min) / (max - min))) || 0) * (heightColors.length - 1)
      const step = Math.min(heightColors.length - 2, Math.floor(position))
      const shade = 0.55 + (0.45 * light(east, north)) / flatLight
      for (let band = 0; band < 3; band++) {
        const [from, to] = [heightColors[step][band], heightColors[step + 1][band]]
        bands[band][index] = Math.min(255, (from + (to - from) * (position - step)) * shade)
      }
    })
  },
  (args, range) => {
    const [min, max] = rangeIn(args, range)
    return {
      bands: ['Red', 'Green', 'Blue'],
      range: [0, 255],
      legend: { kind: 'ramp', colors: heightColors, min, max },
    }
  },
)

function rangeIn({ Min, Max }: Record<string, unknown>, [min, max]: [number, number]): [number, number] {
  return [numberOf(Min, min), numberOf(Max, max)]
}
