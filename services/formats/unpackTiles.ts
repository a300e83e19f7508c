import { inflateSync } from 'node:zlib'
import { addDecoder, BaseDecoder } from 'geotiff'
import { ZSTDDecoder } from 'zstddec'

/** Decompresses no more than `size` bytes, because a small file can expand to more than all memory. */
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

/** Whether the tiles of a TIFF are uncompressed, or use a method that has a size limit here. */
export function isPackedSafely(method = 1): boolean {
  return method === 1 || methods.some(([, ...numbers]) => numbers.includes(method))
}

const [clear, end] = [256, 257]

/** Decompresses LZW. Each code stands for a byte, or for an earlier sequence of bytes and one more. */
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
    // Copy byte by byte, because the last byte may have only just been written.
    else for (let from = starts[code]; filled < to; ) bytes[filled++] = bytes[from++]
    if (next + 1 >= 1 << width && width < 12) width++
  }
  return bytes
}

/** Decompresses runs of the same byte, and bytes that are stored as they are. */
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
  // The library also returns nothing if there are more bytes than expected.
  if (!bytes.length) throw new RangeError('The tile is damaged.')
  return bytes
}
