import { inflateSync } from 'node:zlib'
import { addDecoder, BaseDecoder } from 'geotiff'
import { ZSTDDecoder } from 'zstddec'

/** Decompresses no more than `size` bytes, because a small file can expand to more than all memory. */
type Decompress = (compressed: Uint8Array, size: number) => Uint8Array

const zstandard = new ZSTDDecoder()

const methods: [Decompress, ...codes: number[]][] = [
  [(compressed, maxOutputLength) => new Uint8Array(inflateSync(compressed, { maxOutputLength })), 8, 32946],
  [decompressLzw, 5],
  [decompressPackBits, 32773],
  [decompressZstandard, 50000],
]

for (const [decompress, ...codes] of methods) {
  class Decoder extends BaseDecoder {
    override decodeBlock(compressed: ArrayBuffer): ArrayBufferLike {
      const { tileWidth, tileHeight, bitsPerSample, planarConfiguration } = this.parameters
      const bitsPerBand = typeof bitsPerSample === 'number' ? [bitsPerSample] : Array.from(bitsPerSample)
      const bits =
        planarConfiguration === 2
          ? Math.max(...bitsPerBand)
          : bitsPerBand.reduce((sum, band) => sum + band, 0)
      return decompress(new Uint8Array(compressed), Math.ceil((tileWidth * bits) / 8) * tileHeight).buffer
    }
  }
  addDecoder(codes, async () => {
    if (decompress === decompressZstandard) await zstandard.init()
    return Decoder
  })
}

/** Whether the tiles of a TIFF are uncompressed, or use a method that has a size limit here. */
export function isSupportedCompression(method = 1): boolean {
  return method === 1 || methods.some(([, ...codes]) => codes.includes(method))
}

const [clearCode, endCode] = [256, 257]

/** Decompresses LZW. Each code stands for a byte, or for an earlier sequence of bytes and one more. */
export function decompressLzw(compressed: Uint8Array, size: number): Uint8Array {
  const bytes = new Uint8Array(size)
  const starts = new Uint32Array(4096)
  const lengths = new Uint16Array(4096)
  let [filled, next, width, lastStart] = [0, endCode + 1, 9, -1]
  let [buffer, bits] = [0, 0]
  for (const byte of compressed) {
    buffer = ((buffer & ((1 << bits) - 1)) << 8) | byte
    bits += 8
    if (bits < width) continue
    bits -= width
    const code = (buffer >> bits) & ((1 << width) - 1)
    if (code === endCode || filled === size) break
    if (code === clearCode) {
      ;[next, width, lastStart] = [endCode + 1, 9, -1]
      continue
    }
    if (lastStart >= 0 && next < 4096) {
      starts[next] = lastStart
      lengths[next++] = filled - lastStart + 1
    }
    lastStart = filled
    if (code >= next) throw new RangeError('The tile is damaged.')
    const to = Math.min(size, lastStart + (code < clearCode ? 1 : lengths[code]))
    if (code < clearCode && filled < to) bytes[filled++] = code
    // Copy byte by byte, because the last byte may have only just been written.
    else for (let from = starts[code]; filled < to; ) bytes[filled++] = bytes[from++]
    if (next + 1 >= 1 << width && width < 12) width++
  }
  return bytes
}

/** Decompresses runs of the same byte, and bytes that are stored as they are. */
function decompressPackBits(compressed: Uint8Array, size: number): Uint8Array {
  const bytes = new Uint8Array(size)
  let filled = 0
  for (let offset = 0; offset < compressed.length; ) {
    const count = (compressed[offset++] << 24) >> 24
    if (count === -128) continue
    const to = Math.min(size, filled + Math.abs(count) + 1)
    if (count < 0) bytes.fill(compressed[offset], filled, to)
    else bytes.set(compressed.subarray(offset, offset + to - filled), filled)
    offset += Math.max(1, count + 1)
    filled = to
  }
  return bytes
}

function decompressZstandard(compressed: Uint8Array, size: number): Uint8Array {
  const bytes = zstandard.decode(compressed, size)
  // The library also returns nothing if there are more bytes than expected.
  if (!bytes.length) throw new RangeError('The tile is damaged.')
  return bytes
}
