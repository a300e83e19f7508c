export type PixelArray =
  Uint8Array | Uint16Array | Uint32Array | Int8Array | Int16Array | Int32Array | Float32Array | Float64Array

export interface BandStatistics {
  minValue: number
  maxValue: number
  noDataValue?: number | null
}

export interface PixelBlockOptions {
  width: number
  height: number
  pixels: PixelArray[]
  statistics: BandStatistics[]
  pixelType?: string | null
  mask?: Uint8Array | null
}

/** The value ranges of pixel types that have to be scaled to bytes. */
const ranges: Record<string, [min: number, max: number]> = {
  S8: [-128, 127],
  U16: [0, 65535],
  S16: [-32768, 32767],
  U32: [0, 4294967295],
  S32: [-2147483648, 2147483647],
  F32: [-3.4e39, 3.4e39],
  F64: [-Number.MAX_VALUE, Number.MAX_VALUE],
}

/** A rectangle of pixels in one or more bands, row by row from the top left. */
export default class PixelBlock {
  readonly declaredClass = 'corvane.layers.PixelBlock'
  width = 0
  height = 0
  pixelType: string | null = null
  pixels: PixelArray[] = []
  statistics: BandStatistics[] = []
  /** 0 where a pixel has no value. */
  mask: Uint8Array | null = null
  planes: number | null = null

  constructor(options?: PixelBlockOptions) {
    if (!options) return
    const { width, height, pixels, statistics, pixelType = null, mask = null } = options
    if (!isSize(width)) throw new Error('PixelBlock: incorrect width')
    if (!isSize(height)) throw new Error('PixelBlock: incorrect height')
    if (!pixels || !statistics) throw new Error('PixelBlock: pixel data or statistics not present')
    Object.assign(this, { width, height, pixels, statistics, pixelType, mask })
  }

  getPlaneCount(): number | undefined {
    if (this.pixels.length === this.statistics.length) return this.pixels.length
    console.error('Inconsistent pixel data and statistics')
    return undefined
  }

  addData({ pixels, statistics }: { pixels: PixelArray; statistics: BandStatistics }): void {
    if (!pixels || !statistics) throw new Error('Pixel data or statistics are not present')
    if (pixels.length !== this.width * this.height) throw new Error('Inconsistent pixel data size')
    this.pixels.push(pixels)
    this.statistics.push(statistics)
  }

  /** Red, green, blue, and alpha of each pixel. Values of other types are scaled to bytes. */
  getAsRGBA(): Uint8ClampedArray<ArrayBuffer> {
    const length = this.width * this.height
    const words = new Uint32Array(length)
    const bytes = new Uint8ClampedArray(words.buffer)
    const colorBands = this.#getColorBands()
    if (!colorBands) return bytes
    const [red, green, blue] = colorBands
    const mask = this.#getValidMask()
    const range = ranges[this.pixelType ?? '']
    const [statistics] = this.statistics
    const min = range ? (statistics?.minValue ?? range[0]) : 0
    const max = range ? (statistics?.maxValue ?? range[1]) : 255
    const span = max - min || Infinity
    const toByte = (value: number) => {
      // Multiply first, so that the largest value becomes exactly 255.
      const shade = ((value - min) * 255) / span
      // NaN becomes black, too.
      return shade >= 255 ? 255 : shade > 0 ? shade | 0 : 0
    }
    // Each 32-bit word holds one pixel, with the lowest byte first in memory.
    const alpha = 255 << 24
    if (red === green) {
      for (let i = 0; i < length; i++) if (!mask || mask[i]) words[i] = alpha | (toByte(red[i]!) * 0x010101)
    } else {
      for (let i = 0; i < length; i++)
        if (!mask || mask[i])
          words[i] = alpha | (toByte(blue[i]!) << 16) | (toByte(green[i]!) << 8) | toByte(red[i]!)
    }
    return bytes
  }

  /** Like `getAsRGBA`, but with the original values, for callers that assign colors themselves. */
  getAsRGBAFloat(): Float32Array {
    const length = this.width * this.height
    const values = new Float32Array(4 * length)
    const colorBands = this.#getColorBands()
    if (!colorBands) return values
    const mask = this.#getValidMask()
    for (let i = 0; i < length; i++) {
      for (let band = 0; band < 3; band++) values[4 * i + band] = colorBands[band]![i]!
      values[4 * i + 3] = mask ? mask[i]! : 255
    }
    return values
  }

  clone(): PixelBlock {
    const copy = new PixelBlock()
    return Object.assign(copy, {
      width: this.width,
      height: this.height,
      pixelType: this.pixelType,
      pixels: this.pixels.map((band) => new Float32Array(band)),
      statistics: this.statistics.map((entry) => ({ ...entry })),
      mask: this.mask && new Uint8Array(this.mask),
    })
  }

  /** The first three bands, or the first one three times. */
  #getColorBands(): [PixelArray, PixelArray, PixelArray] | null {
    const [first, second, third] = this.pixels
    if (!first) {
      console.error('Unable to convert to RGBA. The input pixel block is empty.')
      return null
    }
    if (first.length !== this.width * this.height) {
      console.error('Unable to convert to RGBA. The pixelblock is invalid.')
      return null
    }
    return second && third ? [first, second, third] : [first, first, first]
  }

  #getValidMask(): Uint8Array | null {
    return this.mask?.length === this.width * this.height ? this.mask : null
  }
}

export function isSize(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0
}

/** The minimum and maximum values of a band. */
export function statisticsOf(band: PixelArray): BandStatistics {
  let [minValue, maxValue] = [Infinity, -Infinity]
  for (const value of band) {
    if (value < minValue) minValue = value
    if (value > maxValue) maxValue = value
  }
  return { minValue, maxValue }
}
