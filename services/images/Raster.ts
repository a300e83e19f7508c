import type { Box } from '../maps/readMap'
import type Block from './Block'
import type { PixelType } from './Block'
import type Frame from './Frame'
import type { Rule } from './functions/RasterFunction'

/** Which of a raster's pictures and moments are wanted, as a request's mosaic rule and time say. */
export interface Choice {
  /** Catalogue items, the topmost first; all of them without it. */
  items?: number[]
  /** What becomes of places that several of them show. */
  operation?: string
  /** Milliseconds, for what has a value for each of several moments. */
  moment?: number
}

export type Read = (frame: Frame) => Block

export interface Template {
  name: string
  description: string
  rule: Rule
}

/** What an image service shows: values of any part of it, at any resolution. */
export default interface Raster {
  pixelType: PixelType
  bands: string[]
  /** In the raster's own system. */
  extent: Box
  geographic: boolean
  /** Of its finest pixels, in units of that system. */
  pixelSize: number
  read(frame: Frame, choice: Choice): Block
  /** How pictures show it when they are asked for nothing else; grey, or its first three bands, without it. */
  look?: Rule
  /** What callers may ask for by name. */
  functions?: Template[]
  dataType?: string
  unit?: string
  /** What each value stands for. */
  classes?: { value: number; name: string; colour: [number, number, number] }[]
  /** A value for each of these moments. */
  moments?: { variable: string; description: string; times: number[] }
  canMeasure?: boolean
}
