import type { PixelArray } from '../PixelBlock'
import type { PixelKind } from './pixelTypes'

export interface LercBlob {
  width: number
  height: number
  pixels: PixelArray
  /** 0 for pixels without a value; null if every pixel has one. */
  mask: Uint8Array | null
  minValue: number
  maxValue: number
  noDataValue: number | undefined
  /** Where the next blob begins. */
  end: number
}

export interface LercOptions {
  offset?: number
  kind: PixelKind
  /** The mask of the first band. It applies to the other bands, too, which have none of their own. */
  mask?: Uint8Array | null
}

const errorMessage = 'The pixels can’t be read. Some of them may be missing.'

/** Reads a LERC blob, which starts with "CntZImage ". It stores blocks of values, each with as few bits as it needs. */
export function decode(bytes: Uint8Array<ArrayBuffer>, { offset = 0, kind, mask }: LercOptions): LercBlob {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  try {
    return readBlob(view, bytes, offset, kind, mask)
  } catch (error) {
    // Reading beyond the end throws a RangeError.
    throw error instanceof RangeError ? new Error(errorMessage) : error
  }
}

function readBlob(
  view: DataView,
  bytes: Uint8Array,
  offset: number,
  kind: PixelKind,
  sharedMask: Uint8Array | null | undefined,
): LercBlob {
  if (String.fromCharCode(...bytes.subarray(offset, offset + 10)) !== 'CntZImage ')
    throw new Error(errorMessage)
  const readInt = (position: number) => view.getInt32(position, true)
  const [height, width] = [readInt(offset + 18), readInt(offset + 22)]
  // Don't reserve memory for images that are too large for any canvas.
  if (!(width > 0 && height > 0 && width * height < 2 ** 28)) throw new Error(errorMessage)
  const tolerance = view.getFloat64(offset + 26, true)
  let position = offset + 34
  let mask = sharedMask ?? null
  if (sharedMask === undefined) {
    const size = readInt(position + 8)
    mask = readMask(view, position + 16, size, width * height, view.getFloat32(position + 12, true) > 0)
    position += 16 + size
  }
  const [blockRows, blockColumns, size] = [readInt(position), readInt(position + 4), readInt(position + 8)]
  const maxAllowed = view.getFloat32(position + 12, true)
  if (!(blockRows > 0 && blockColumns > 0 && size >= 0 && blockRows <= height && blockColumns <= width))
    throw new Error(errorMessage)
  position += 16
  const end = position + size
  if (end > view.byteLength) throw new Error(errorMessage)

  const pixels = new kind.array(width * height)
  if (mask && kind.noDataValue !== undefined) pixels.fill(kind.noDataValue)
  const reader: Reader = {
    view,
    position,
    tolerance,
    maxAllowed,
    pixels,
    mask,
    width,
    minValue: Infinity,
    maxValue: -Infinity,
  }
  const [blockHeight, blockWidth] = [Math.floor(height / blockRows), Math.floor(width / blockColumns)]
  for (let top = 0; top < height; top += blockHeight) {
    for (let left = 0; left < width; left += blockWidth)
      readBlock(reader, top, Math.min(height, top + blockHeight), left, Math.min(width, left + blockWidth))
  }
  const { minValue, maxValue } = reader
  return { width, height, pixels, mask, minValue, maxValue, noDataValue: kind.noDataValue, end }
}

/** Reads the mask, which has one bit for each pixel and uses run-length encoding. */
function readMask(
  view: DataView,
  from: number,
  size: number,
  length: number,
  isFilled: boolean,
): Uint8Array | null {
  const mask = new Uint8Array(length)
  if (!size) return isFilled ? null : mask
  const bits = new Uint8Array(Math.ceil(length / 8))
  let position = from
  let byteCount = 0
  for (;;) {
    const count = view.getInt16(position, true)
    position += 2
    if (count === -32768) break
    if (!count || position > from + size) throw new Error(errorMessage)
    if (count < 0) {
      bits.fill(view.getUint8(position++), byteCount, byteCount - count)
      byteCount -= count
    } else for (let i = 0; i < count; i++) bits[byteCount++] = view.getUint8(position++)
  }
  for (let i = 0; i < length; i++) mask[i] = (bits[i >> 3]! >> (7 - (i & 7))) & 1
  return mask
}

interface Reader {
  view: DataView
  position: number
  tolerance: number
  /** The largest value. Rounding to steps must not exceed it. */
  maxAllowed: number
  pixels: PixelArray
  mask: Uint8Array | null
  width: number
  minValue: number
  maxValue: number
}

function readBlock(reader: Reader, top: number, bottom: number, left: number, right: number): void {
  const { view, pixels, mask, width, maxAllowed } = reader
  const header = view.getUint8(reader.position++)
  const encoding = header & 63
  if (encoding > 3) throw new Error(errorMessage)
  const offset = encoding === 1 || encoding === 3 ? readOffset(reader, header >> 6) : 0
  const step = 2 * reader.tolerance
  let bitsPerValue = 0
  let end = 0
  if (encoding === 1) {
    const packing = view.getUint8(reader.position++)
    bitsPerValue = packing & 63
    const sizeCode = packing >> 6
    const count =
      sizeCode === 2
        ? view.getUint8(reader.position)
        : sizeCode === 1
          ? view.getUint16(reader.position, true)
          : view.getUint32(reader.position, true)
    reader.position += sizeCode === 2 ? 1 : sizeCode === 1 ? 2 : 4
    end = reader.position + Math.ceil((count * bitsPerValue) / 8)
    if (bitsPerValue > 31 || end > view.byteLength) throw new Error(errorMessage)
  }
  let { minValue, maxValue } = reader
  let [word, unreadBits] = [0, 0]
  const bitMask = bitsPerValue ? 2 ** bitsPerValue - 1 : 0
  for (let row = top; row < bottom; row++) {
    for (let index = row * width + left; index < row * width + right; index++) {
      if (mask && !mask[index]) continue
      let value = offset
      if (encoding === 0) {
        value = view.getFloat32(reader.position, true)
        reader.position += 4
      } else if (encoding === 1) {
        let stepCount: number
        if (unreadBits >= bitsPerValue) {
          unreadBits -= bitsPerValue
          stepCount = (word >>> unreadBits) & bitMask
        } else {
          const missingBits = bitsPerValue - unreadBits
          stepCount = unreadBits ? (word << missingBits) & bitMask : 0
          word = readWord(reader, end)
          unreadBits = 32 - missingBits
          stepCount |= word >>> unreadBits
        }
        value = offset + stepCount * step
        if (value > maxAllowed) value = maxAllowed
      }
      pixels[index] = value
      if (value < minValue) minValue = value
      if (value > maxValue) maxValue = value
    }
  }
  if (encoding === 1) reader.position = end
  Object.assign(reader, { minValue, maxValue })
}

/** Reads the next 32 bits. At the end of a block, fewer bytes may be left, because unused ones aren't stored. */
function readWord(reader: Reader, end: number): number {
  const { view, position } = reader
  reader.position += 4
  if (position + 4 <= end) return view.getUint32(position, true)
  if (position >= end) throw new Error(errorMessage)
  let word = 0
  for (let byte = position; byte < end; byte++) word |= view.getUint8(byte) << (8 * (byte - position))
  return word << (8 * (4 - (end - position)))
}

/** Reads the offset of a block. Small whole numbers take fewer bytes. */
function readOffset(reader: Reader, sizeCode: number): number {
  const { view, position } = reader
  reader.position += sizeCode === 2 ? 1 : sizeCode === 1 ? 2 : 4
  if (sizeCode === 2) return view.getInt8(position)
  return sizeCode === 1 ? view.getInt16(position, true) : view.getFloat32(position, true)
}

export default { decode }
