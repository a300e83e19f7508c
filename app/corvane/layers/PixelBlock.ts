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
const ranges: Record<string, [least: number, most: number]> = {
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
    const colours = this.#colours()
    if (!colours) return bytes
    const [red, green, blue] = colours
    const mask = this.#ownMask()
    const range = ranges[this.pixelType ?? '']
    const [statistics] = this.statistics
    const least = range ? (statistics?.minValue ?? range[0]) : 0
    const most = range ? (statistics?.maxValue ?? range[1]) : 255
    const span = most - least || Infinity
    const channel = (value: number) => {
      // Multiply first, so that the largest value becomes exactly 255.
      const shade = ((value - least) * 255) / span
      // NaN becomes black, too.
      return shade >= 255 ? 255 : shade > 0 ? shade | 0 : 0
    }
    // Each 32-bit word holds one pixel, with the lowest byte first in memory.
    const alpha = 255 << 24
    if (red === green) {
      for (let i = 0; i < length; i++) if (!mask || mask[i]) words[i] = alpha | (channel(red[i]!) * 0x010101)
    } else {
      for (let i = 0; i < length; i++)
        if (!mask || mask[i])
          words[i] = alpha | (channel(blue[i]!) << 16) | (channel(green[i]!) << 8) | channel(red[i]!)
    }
    return bytes
  }

  /** Like `getAsRGBA`, but with the original values, for callers that assign colors themselves. */
  getAsRGBAFloat(): Float32Array {
    const length = this.width * this.height
    const values = new Float32Array(4 * length)
    const colours = this.#colours()
    if (!colours) return values
    const mask = this.#ownMask()
    for (let i = 0; i < length; i++) {
      for (let band = 0; band < 3; band++) values[4 * i + band] = colours[band]![i]!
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
  #colours(): [PixelArray, PixelArray, PixelArray] | null {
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

  #ownMask(): Uint8Array | null {
    return this.mask?.length === this.width * this.height ? this.mask : null
  }
}

export function isSize(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0
}

/** The least and the largest value of a band. */
export function statisticsOf(band: PixelArray): BandStatistics {
  let [minValue, maxValue] = [Infinity, -Infinity]
  for (const value of band) {
    if (value < minValue) minValue = value
    if (value > maxValue) maxValue = value
  }
  return { minValue, maxValue }
}
