import type Extent from '../../geometry/Extent'
import type PixelBlock from '../PixelBlock'

/** What a filter gets, changes in place and gives back. */
export interface PixelData {
  pixelBlock: PixelBlock | null
  extent: Extent
  /** The place of each pixel's middle. */
  locations?: [x: number, y: number][]
}

export type PixelFilter = (data: PixelData) => unknown

/** Metres per second. */
const speeds: Record<string, number> = {
  corvaneMetersPerSecond: 1,
  corvaneKilometersPerHour: 0.277778,
  corvaneKnots: 0.514444,
  corvaneFeetPerSecond: 0.3048,
  corvaneMilesPerHour: 0.44704,
}

type Options = Partial<
  Pick<VectorFieldPixelFilter, 'isDataUV' | 'inputUnit' | 'outputUnit' | 'flowRepresentation'>
>

/** Makes strength and direction of what flows, such as wind, in the unit that is wanted. */
export default class VectorFieldPixelFilter {
  readonly declaredClass = 'corvane.layers.pixelFilters.VectorFieldPixelFilter'
  /** Whether the bands hold parts to the east and north, and not strength and direction already. */
  isDataUV = false
  inputUnit: string | null = null
  outputUnit: string | null = null
  /** Whether directions tell where something flows to or where it comes from. */
  flowRepresentation: string | null = null
  speedUnits = Object.keys(speeds)
  unitConversionFactor = 1

  constructor(options: Options = {}) {
    Object.assign(this, options)
    this.isDataUV = options.isDataUV === true
    this.setUnits(this.inputUnit, this.outputUnit)
  }

  /** Whether directions tell where it comes from, as those of winds do; parts to east and north never do. */
  get comesFrom(): boolean {
    return !this.isDataUV && /from$/i.test(this.flowRepresentation ?? '')
  }

  setUnits(inputUnit: string | null, outputUnit: string | null): void {
    this.inputUnit = inputUnit
    this.outputUnit = outputUnit
    const [from, to] = [speeds[inputUnit ?? ''], speeds[outputUnit ?? '']]
    this.unitConversionFactor = from && to ? from / to : 1
  }

  /** Bound, so that it can be handed on by itself. */
  computeMagnitudeAndDirection = (data: PixelData): PixelData => {
    if (!data) throw new Error('Could not compute magnitude and direction. No pixel data is available.')
    const { pixelBlock: block, extent } = data
    if (block?.getPlaneCount() !== 2)
      throw new Error('Could not compute magnitude and direction. Pixel data does not contain two bands.')
    const { width, height, mask, pixels } = block
    const [first, second] = pixels as [Float32Array, Float32Array]
    const factor = this.unitConversionFactor
    const [cellWidth, cellHeight] = [extent.getWidth() / width, extent.getHeight() / height]
    const [left, top] = [extent.xmin + cellWidth / 2, extent.ymax - cellHeight / 2]
    const locations = new Array<[number, number]>(width * height)
    const statistics = [
      { minValue: Infinity, maxValue: -Infinity },
      { minValue: Infinity, maxValue: -Infinity },
    ]
    for (let row = 0, index = 0; row < height; row++) {
      for (let column = 0; column < width; column++, index++) {
        locations[index] = [left + cellWidth * column, top - cellHeight * row]
        if (mask && !mask[index]) continue
        const [u, v] = [first[index]!, second[index]!]
        first[index] = (this.isDataUV ? Math.hypot(u, v) : u) * factor
        if (this.isDataUV) second[index] = 90 - (Math.atan2(v, u) * 180) / Math.PI
        widen(statistics[0]!, first[index]!)
        widen(statistics[1]!, second[index]!)
      }
    }
    block.statistics = statistics
    data.locations = locations
    return data
  }
}

function widen(range: { minValue: number; maxValue: number }, value: number): void {
  if (value < range.minValue) range.minValue = value
  if (value > range.maxValue) range.maxValue = value
}
