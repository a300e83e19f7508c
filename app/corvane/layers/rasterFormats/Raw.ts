import type { PixelArray } from '../PixelBlock'
import type { PixelKind } from './pixelTypes'

export interface RawOptions {
  width: number
  height: number
  /** The number of bands. By default, as many as there are bytes for. */
  planes?: number | null
  kind: PixelKind
}

export interface DecodedBands {
  pixels: PixelArray[]
  mask: Uint8Array
}

/** Decodes values that are stored band by band. */
export function decodeBSQ(bytes: Uint8Array<ArrayBuffer>, options: RawOptions): DecodedBands {
  return decode(bytes, options, (length) => (band, index) => band * length + index)
}

/** Decodes values that are stored pixel by pixel, each with all its bands. */
export function decodeBIP(bytes: Uint8Array<ArrayBuffer>, options: RawOptions): DecodedBands {
  return decode(bytes, options, (_, count) => (band, index) => index * count + band)
}

type CreateIndexer = (length: number, count: number) => (band: number, index: number) => number

function decode(
  bytes: Uint8Array<ArrayBuffer>,
  { width, height, planes, kind }: RawOptions,
  createIndexer: CreateIndexer,
): DecodedBands {
  const length = width * height
  const count = planes ?? bytes.length / (length * kind.array.BYTES_PER_ELEMENT)
  if (!Number.isInteger(count) || count < 1 || count * length * kind.array.BYTES_PER_ELEMENT > bytes.length)
    throw new Error('The server returned the wrong number of pixels.')
  // Copy the bytes, because the typed array starts at the beginning of its buffer.
  const values = new kind.array(bytes.slice().buffer)
  const getIndex = createIndexer(length, count)
  const mask = new Uint8Array(length).fill(1)
  const pixels = Array.from({ length: count }, (_, band) => {
    const bandPixels = new kind.array(length)
    for (let i = 0; i < length; i++) {
      const value = values[getIndex(band, i)]!
      bandPixels[i] = value
      if (value === kind.noDataValue) mask[i] = 0
    }
    return bandPixels
  })
  return { pixels, mask }
}

export default { decodeBSQ, decodeBIP }
