import type { Read } from '../Raster'

/** A raster function as requests write it, possibly with others nested in it. */
export interface Rule {
  rasterFunction: string
  rasterFunctionArguments?: Record<string, unknown>
}

export type Color = [red: number, green: number, blue: number]

export const grayscale: Color[] = [
  [0, 0, 0],
  [255, 255, 255],
]

/** The color at a fraction of the way through a ramp. */
export function colorAt(colors: Color[], fraction: number): Color {
  const position = fraction * (colors.length - 1)
  const step = Math.min(colors.length - 2, Math.floor(position))
  return colors[step].map((from, band) => from + (colors[step + 1][band] - from) * (position - step)) as Color
}

/** What a legend shows for an image. */
export type LegendInfo =
  | { kind: 'classes'; entries: { label: string; color: Color; alpha?: number }[] }
  | { kind: 'ramp'; colors: Color[]; min: number; max: number }
  | { kind: 'bands'; names: string[] }

/** An intermediate result in a chain of functions. */
export interface Stage {
  read: Read
  bands: string[]
  /** The range of the first band. */
  range: [min: number, max: number]
  legend?: LegendInfo
}

/** One function in a chain. `args` has the request's arguments, except for the input raster. */
export type RasterFunction = (input: Stage, args: Record<string, unknown>) => Stage

/** A numeric argument, or the default if it isn't a number. */
export function numberOf(value: unknown, fallback: number): number {
  const number = Number(value ?? Number.NaN)
  return Number.isFinite(number) ? number : fallback
}
