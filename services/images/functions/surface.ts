import type Block from '../Block'
import { pixelMetres, widened } from '../Frame'
import { type Colour, grey, type Look, numberOf, type RasterFunction } from './RasterFunction'

/** Calls `visit` for every pixel of a frame with its slopes to the east and north, and its value. */
type Slopes = (visit: (index: number, east: number, north: number, value: number) => void) => void

/** Creates a raster function that computes with the slopes of an elevation band. */
function ofSurface(
  type: Block['pixelType'],
  bandCount: number,
  work: (
    slopes: Slopes,
    bands: Block['bands'],
    given: Record<string, unknown>,
    range: [number, number],
  ) => void,
  after: (
    given: Record<string, unknown>,
    range: [number, number],
  ) => { bands: string[]; range: [number, number]; look?: Look },
): RasterFunction {
  return (input, given) => ({
    ...after(given, input.range),
    read: (frame) => {
      const { bands: heights, mask, width: span } = input.read(widened(frame))
      const { width, height } = frame
      const metres = 2 * pixelMetres(frame)
      const [values] = heights
      const make = type === 'F32' ? Float32Array : Uint8Array
      const bands = Array.from({ length: bandCount }, () => new make(width * height))
      const inner = mask && new Uint8Array(width * height)
      const at = (index: number, usual: number) => (mask && !mask[index] ? usual : values[index])
      work(
        (visit) => {
          for (let row = 0; row < height; row++) {
            for (let column = 0; column < width; column++) {
              const from = (row + 1) * span + column + 1
              const index = row * width + column
              if (inner) inner[index] = mask[from]
              const own = values[from]
              const east = (at(from + 1, own) - at(from - 1, own)) / metres
              const north = (at(from - span, own) - at(from + span, own)) / metres
              visit(index, east, north, own)
            }
          }
        },
        bands,
        given,
        input.range,
      )
      return { width, height, pixelType: type, bands, mask: inner }
    },
  })
}

/** Returns a function for how much light falls on a slope, from 0 to 1. */
function lightFrom({ Azimuth, Altitude, ZFactor }: Record<string, unknown>) {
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

export const Hillshade = ofSurface(
  'U8',
  1,
  (slopes, [band], given) => {
    const light = lightFrom(given)
    slopes((index, east, north) => {
      band[index] = 255 * light(east, north)
    })
  },
  () => ({
    bands: ['Hillshade'],
    range: [0, 255],
    look: { kind: 'ramp', colours: grey, least: 0, most: 255 },
  }),
)

/** In degrees. */
export const Slope = ofSurface(
  'F32',
  1,
  (slopes, [band]) =>
    slopes((index, east, north) => {
      band[index] = (Math.atan(Math.hypot(east, north)) * 180) / Math.PI
    }),
  () => ({ bands: ['Slope'], range: [0, 90], look: { kind: 'ramp', colours: grey, least: 0, most: 90 } }),
)

const heightColours: Colour[] = [
  [116, 166, 128],
  [190, 205, 150],
  [236, 222, 172],
  [214, 158, 112],
  [166, 92, 84],
  [250, 244, 240],
]

/** Elevation as colors, lit from the northwest. */
export const ShadedRelief = ofSurface(
  'U8',
  3,
  (slopes, bands, given, range) => {
    const light = lightFrom(given)
    const even = light(0, 0)
    const [least, most] = rangeIn(given, range)
    slopes((index, east, north, value) => {
      const part =
        (Math.max(0, Math.min(1, (value - least) / (most - least))) || 0) * (heightColours.length - 1)
      const step = Math.min(heightColours.length - 2, Math.floor(part))
      const shade = 0.55 + (0.45 * light(east, north)) / even
      for (let band = 0; band < 3; band++) {
        const [from, to] = [heightColours[step][band], heightColours[step + 1][band]]
        bands[band][index] = Math.min(255, (from + (to - from) * (part - step)) * shade)
      }
    })
  },
  (given, range) => {
    const [least, most] = rangeIn(given, range)
    return {
      bands: ['Red', 'Green', 'Blue'],
      range: [0, 255],
      look: { kind: 'ramp', colours: heightColours, least, most },
    }
  },
)

function rangeIn({ Min, Max }: Record<string, unknown>, [least, most]: [number, number]): [number, number] {
  return [numberOf(Min, least), numberOf(Max, most)]
}
