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

const broken = 'The pixels can’t be read. Some of them may be missing.'

/** Reads a LERC blob, which starts with "CntZImage ". It stores blocks of values, each with as few bits as it needs. */
export function decode(bytes: Uint8Array<ArrayBuffer>, { offset = 0, kind, mask }: LercOptions): LercBlob {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  try {
    return read(view, bytes, offset, kind, mask)
  } catch (error) {
    // Reading beyond the end throws a RangeError.
    throw error instanceof RangeError ? new Error(broken) : error
  }
}

function read(
  view: DataView,
  bytes: Uint8Array,
  offset: number,
  kind: PixelKind,
  given: Uint8Array | null | undefined,
): LercBlob {
  if (String.fromCharCode(...bytes.subarray(offset, offset + 10)) !== 'CntZImage ') throw new Error(broken)
  const int = (at: number) => view.getInt32(at, true)
  const [height, width] = [int(offset + 18), int(offset + 22)]
  // Don't reserve memory for images that are too large for any canvas.
  if (!(width > 0 && height > 0 && width * height < 2 ** 28)) throw new Error(broken)
  const tolerance = view.getFloat64(offset + 26, true)
  let at = offset + 34
  let mask = given ?? null
  if (given === undefined) {
    const size = int(at + 8)
    mask = readMask(view, at + 16, size, width * height, view.getFloat32(at + 12, true) > 0)
    at += 16 + size
  }
  const [down, across, size] = [int(at), int(at + 4), int(at + 8)]
  const largest = view.getFloat32(at + 12, true)
  if (!(down > 0 && across > 0 && size >= 0 && down <= height && across <= width)) throw new Error(broken)
  at += 16
  const end = at + size
  if (end > view.byteLength) throw new Error(broken)

  const pixels = new kind.array(width * height)
  if (mask && kind.noDataValue !== undefined) pixels.fill(kind.noDataValue)
  const reader: Reader = {
    view,
    at,
    tolerance,
    largest,
    pixels,
    mask,
    width,
    least: Infinity,
    most: -Infinity,
  }
  const [rows, columns] = [Math.floor(height / down), Math.floor(width / across)]
  for (let top = 0; top < height; top += rows) {
    for (let left = 0; left < width; left += columns)
      readSquare(reader, top, Math.min(height, top + rows), left, Math.min(width, left + columns))
  }
  const { least: minValue, most: maxValue } = reader
  return { width, height, pixels, mask, minValue, maxValue, noDataValue: kind.noDataValue, end }
}

/** Reads the mask, which has one bit for each pixel and uses run-length encoding. */
function readMask(
  view: DataView,
  from: number,
  size: number,
  length: number,
  isWhole: boolean,
): Uint8Array | null {
  const mask = new Uint8Array(length)
  if (!size) return isWhole ? null : mask
  const bits = new Uint8Array(Math.ceil(length / 8))
  let at = from
  let filled = 0
  for (;;) {
    const count = view.getInt16(at, true)
    at += 2
    if (count === -32768) break
    if (!count || at > from + size) throw new Error(broken)
    if (count < 0) {
      bits.fill(view.getUint8(at++), filled, filled - count)
      filled -= count
    } else for (let i = 0; i < count; i++) bits[filled++] = view.getUint8(at++)
  }
  for (let i = 0; i < length; i++) mask[i] = (bits[i >> 3]! >> (7 - (i & 7))) & 1
  return mask
}

interface Reader {
  view: DataView
  at: number
  tolerance: number
  /** The largest value. Rounding to steps must not exceed it. */
  largest: number
  pixels: PixelArray
  mask: Uint8Array | null
  width: number
  least: number
  most: number
}

function readSquare(reader: Reader, top: number, bottom: number, left: number, right: number): void {
  const { view, pixels, mask, width, largest } = reader
  const head = view.getUint8(reader.at++)
  const kind = head & 63
  if (kind > 3) throw new Error(broken)
  const offset = kind === 1 || kind === 3 ? readOffset(reader, head >> 6) : 0
  const step = 2 * reader.tolerance
  let bits = 0
  let end = 0
  if (kind === 1) {
    const packing = view.getUint8(reader.at++)
    bits = packing & 63
    const size = packing >> 6
    const count =
      size === 2
        ? view.getUint8(reader.at)
        : size === 1
          ? view.getUint16(reader.at, true)
          : view.getUint32(reader.at, true)
    reader.at += size === 2 ? 1 : size === 1 ? 2 : 4
    end = reader.at + Math.ceil((count * bits) / 8)
    if (bits > 31 || end > view.byteLength) throw new Error(broken)
  }
  let { least, most } = reader
  let [word, left32] = [0, 0]
  const low = bits ? 2 ** bits - 1 : 0
  for (let row = top; row < bottom; row++) {
    for (let index = row * width + left; index < row * width + right; index++) {
      if (mask && !mask[index]) continue
      let value = offset
      if (kind === 0) {
        value = view.getFloat32(reader.at, true)
        reader.at += 4
      } else if (kind === 1) {
        let number: number
        if (left32 >= bits) {
          left32 -= bits
          number = (word >>> left32) & low
        } else {
          const missing = bits - left32
          number = left32 ? (word << missing) & low : 0
          word = readWord(reader, end)
          left32 = 32 - missing
          number |= word >>> left32
        }
        value = offset + number * step
        if (value > largest) value = largest
      }
      pixels[index] = value
      if (value < least) least = value
      if (value > most) most = value
    }
  }
  if (kind === 1) reader.at = end
  Object.assign(reader, { least, most })
}

/** Reads 32 bits. The last ones are stored without unused bytes. */
function readWord(reader: Reader, end: number): number {
  const { view, at } = reader
  reader.at += 4
  if (at + 4 <= end) return view.getUint32(at, true)
  if (at >= end) throw new Error(broken)
  let word = 0
  for (let byte = at; byte < end; byte++) word |= view.getUint8(byte) << (8 * (byte - at))
  return word << (8 * (4 - (end - at)))
}

/** Reads the offset of a block. Small whole numbers take fewer bytes. */
function readOffset(reader: Reader, size: number): number {
  const { view, at } = reader
  reader.at += size === 2 ? 1 : size === 1 ? 2 : 4
  if (size === 2) return view.getInt8(at)
  return size === 1 ? view.getInt16(at, true) : view.getFloat32(at, true)
}

export default { decode }
