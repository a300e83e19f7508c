import type Extent from '../../geometry/Extent'
import type PixelBlock from '../PixelBlock'

/** The data that a filter receives, changes in place, and returns. */
export interface PixelData {
  pixelBlock: PixelBlock | null
  extent: Extent
  /** The coordinates of each pixel's center. */
  locations?: [x: number, y: number][]
}

export type PixelFilter = (data: PixelData) => unknown

/** In meters per second. */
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

/** Converts data on flows, such as wind, to magnitude and direction in the requested unit. */
export default class VectorFieldPixelFilter {
  readonly declaredClass = 'corvane.layers.pixelFilters.VectorFieldPixelFilter'
  /** Whether the bands contain components to the east and north, and not magnitude and direction. */
  isDataUV = false
  inputUnit: string | null = null
  outputUnit: string | null = null
  /** Whether directions say where something flows to, or where it comes from. */
  flowRepresentation: string | null = null
  speedUnits = Object.keys(speeds)
  unitConversionFactor = 1

  constructor(options: Options = {}) {
    Object.assign(this, options)
    this.isDataUV = options.isDataUV === true
    this.setUnits(this.inputUnit, this.outputUnit)
  }

  /** Whether directions say where the flow comes from, as for wind. Components to the east and north never do. */
  get isFlowFrom(): boolean {
    return !this.isDataUV && /from$/i.test(this.flowRepresentation ?? '')
  }

  setUnits(inputUnit: string | null, outputUnit: string | null): void {
    this.inputUnit = inputUnit
    this.outputUnit = outputUnit
    const [from, to] = [speeds[inputUnit ?? ''], speeds[outputUnit ?? '']]
    this.unitConversionFactor = from && to ? from / to : 1
  }

  /** An arrow function, so that it can be passed on by itself. */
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
        extendRange(statistics[0]!, first[index]!)
        extendRange(statistics[1]!, second[index]!)
      }
    }
    block.statistics = statistics
    data.locations = locations
    return data
  }
}

function extendRange(range: { minValue: number; maxValue: number }, value: number): void {
  if (value < range.minValue) range.minValue = value
  if (value > range.maxValue) range.maxValue = value
}
