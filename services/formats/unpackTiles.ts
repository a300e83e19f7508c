import { inflateSync } from 'node:zlib'
import { addDecoder, BaseDecoder } from 'geotiff'
import { ZSTDDecoder } from 'zstddec'

/** Unpacks no more than so many bytes: a small file may hold more than all memory does. */
type Unpack = (packed: Uint8Array, size: number) => Uint8Array

const zstandard = new ZSTDDecoder()

const methods: [Unpack, ...numbers: number[]][] = [
  [(packed, maxOutputLength) => new Uint8Array(inflateSync(packed, { maxOutputLength })), 8, 32946],
  [unpackLzw, 5],
  [unpackRuns, 32773],
  [unpackZstandard, 50000],
]

for (const [unpack, ...numbers] of methods) {
  class Decoder extends BaseDecoder {
    override decodeBlock(packed: ArrayBuffer): ArrayBufferLike {
      const { tileWidth, tileHeight, bitsPerSample, planarConfiguration } = this.parameters
      const bands = typeof bitsPerSample === 'number' ? [bitsPerSample] : Array.from(bitsPerSample)
      const bits = planarConfiguration === 2 ? Math.max(...bands) : bands.reduce((sum, band) => sum + band, 0)
      return unpack(new Uint8Array(packed), Math.ceil((tileWidth * bits) / 8) * tileHeight).buffer
    }
  }
  addDecoder(numbers, async () => {
    if (unpack === unpackZstandard) await zstandard.init()
    return Decoder
  })
}

/** Whether the tiles of a TIFF aren't packed, or in a way whose end is known here. */
export function isPackedSafely(method = 1): boolean {
  return method === 1 || methods.some(([, ...numbers]) => numbers.includes(method))
}

const [clear, end] = [256, 257]

/** Each code stands for a byte, or for bytes that came before, and one more. */
export function unpackLzw(packed: Uint8Array, size: number): Uint8Array {
  const bytes = new Uint8Array(size)
  const starts = new Uint32Array(4096)
  const lengths = new Uint16Array(4096)
  let [filled, next, width, last] = [0, end + 1, 9, -1]
  let [held, bits] = [0, 0]
  for (const byte of packed) {
    held = ((held & ((1 << bits) - 1)) << 8) | byte
    bits += 8
    if (bits < width) continue
    bits -= width
    const code = (held >> bits) & ((1 << width) - 1)
    if (code === end || filled === size) break
    if (code === clear) {
      ;[next, width, last] = [end + 1, 9, -1]
      continue
    }
    if (last >= 0 && next < 4096) {
      starts[next] = last
      lengths[next++] = filled - last + 1
    }
    last = filled
    if (code >= next) throw new RangeError('The tile is damaged.')
    const to = Math.min(size, last + (code < clear ? 1 : lengths[code]))
    if (code < clear && filled < to) bytes[filled++] = code
    // Byte by byte: the last one may be among those that are only just written.
    else for (let from = starts[code]; filled < to; ) bytes[filled++] = bytes[from++]
    if (next + 1 >= 1 << width && width < 12) width++
  }
  return bytes
}

/** Rows of the same byte, and bytes as they are. */
function unpackRuns(packed: Uint8Array, size: number): Uint8Array {
  const bytes = new Uint8Array(size)
  let filled = 0
  for (let at = 0; at < packed.length; ) {
    const count = (packed[at++] << 24) >> 24
    if (count === -128) continue
    const to = Math.min(size, filled + Math.abs(count) + 1)
    if (count < 0) bytes.fill(packed[at], filled, to)
    else bytes.set(packed.subarray(at, at + to - filled), filled)
    at += Math.max(1, count + 1)
    filled = to
  }
  return bytes
}

function unpackZstandard(packed: Uint8Array, size: number): Uint8Array {
  const bytes = zstandard.decode(packed, size)
  // That is also what it makes of one that would be longer.
  if (!bytes.length) throw new RangeError('The tile is damaged.')
  return bytes
}
