import type { Box } from '../maps/readMap'
import type Block from './Block'
import type { PixelType } from './Block'
import type Frame from './Frame'
import type { Rule } from './functions/RasterFunction'

/** The images and the time that a request selects with its mosaic rule and `time`. */
export interface ImageSelection {
  /** Items of the image catalog, topmost first; all if omitted. */
  items?: number[]
  /** How values are combined where several images overlap. */
  operation?: string
  /** In milliseconds, for rasters with values for several times. */
  moment?: number
}

export type Read = (frame: Frame) => Block

export interface Template {
  name: string
  description: string
  rule: Rule
}

/** The data of an image service, which can be read for any area at any resolution. */
export default interface Raster {
  pixelType: PixelType
  bands: string[]
  /** In the raster's own reference system. */
  extent: Box
  geographic: boolean
  /** The size of the finest pixels, in units of that system. */
  pixelSize: number
  read(frame: Frame, selection: ImageSelection): Block
  /** How images show the raster by default. If omitted, they are gray or show the first three bands. */
  defaultRule?: Rule
  /** Raster functions that callers can request by name. */
  functions?: Template[]
  dataType?: string
  unit?: string
  /** What each value stands for. */
  classes?: { value: number; name: string; color: [number, number, number] }[]
  /** The times for which the raster has values. */
  timeSeries?: { variable: string; description: string; times: number[] }
  canMeasure?: boolean
}
