import type { Read } from '../Raster'

/** A raster function as requests write it, possibly with others nested in it. */
export interface Rule {
  rasterFunction: string
  rasterFunctionArguments?: Record<string, unknown>
}

export type Colour = [red: number, green: number, blue: number]

export const grey: Colour[] = [
  [0, 0, 0],
  [255, 255, 255],
]

/** The color at a fraction of the way through a ramp. */
export function colourAt(colours: Colour[], part: number): Colour {
  const place = part * (colours.length - 1)
  const step = Math.min(colours.length - 2, Math.floor(place))
  return colours[step].map((from, band) => from + (colours[step + 1][band] - from) * (place - step)) as Colour
}

/** What a legend shows for an image. */
export type Look =
  | { kind: 'classes'; entries: { label: string; colour: Colour; alpha?: number }[] }
  | { kind: 'ramp'; colours: Colour[]; least: number; most: number }
  | { kind: 'bands'; names: string[] }

/** An intermediate result in a chain of functions. */
export interface Stage {
  read: Read
  bands: string[]
  /** The range of the first band. */
  range: [least: number, most: number]
  look?: Look
}

/** One function in a chain. `given` has the request's arguments, except for the input raster. */
export type RasterFunction = (input: Stage, given: Record<string, unknown>) => Stage

/** A numeric argument, or the default if it isn't a number. */
export function numberOf(value: unknown, usual: number): number {
  const number = Number(value ?? Number.NaN)
  return Number.isFinite(number) ? number : usual
}
