import type { Read } from '../Raster'

/** A raster function as requests write it, perhaps with others inside. */
export interface Rule {
  rasterFunction: string
  rasterFunctionArguments?: Record<string, unknown>
}

export type Colour = [red: number, green: number, blue: number]

export const grey: Colour[] = [
  [0, 0, 0],
  [255, 255, 255],
]

/** The colour some part of the way through a ramp. */
export function colourAt(colours: Colour[], part: number): Colour {
  const place = part * (colours.length - 1)
  const step = Math.min(colours.length - 2, Math.floor(place))
  return colours[step].map((from, band) => from + (colours[step + 1][band] - from) * (place - step)) as Colour
}

/** What a legend says of a picture. */
export type Look =
  | { kind: 'classes'; entries: { label: string; colour: Colour; alpha?: number }[] }
  | { kind: 'ramp'; colours: Colour[]; least: number; most: number }
  | { kind: 'bands'; names: string[] }

/** Values on their way through a chain of functions, with what is known of them. */
export interface Stage {
  read: Read
  bands: string[]
  /** Of the first band. */
  range: [least: number, most: number]
  look?: Look
}

/** One step of a chain; the arguments come as the request wrote them, the input apart. */
export type RasterFunction = (input: Stage, given: Record<string, unknown>) => Stage

/** A number of the arguments, or what is usual. */
export function numberOf(value: unknown, usual: number): number {
  const number = Number(value ?? Number.NaN)
  return Number.isFinite(number) ? number : usual
}
