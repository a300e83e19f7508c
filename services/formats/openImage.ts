import { AsyncLocalStorage } from 'node:async_hooks'
import { type Image, loadImage } from '@napi-rs/canvas'
import ServiceFault from '../ServiceFault'

type Size = [width: number, height: number]

/** The maximum number of pixels of all images in one drawing. Each takes four bytes. */
const maxPixels = 160_000_000
/**
 * The limits for SVG files. Drawing time grows with the square of the number of lines, and even faster with references
 * to parts that have references themselves.
 */
const [maxSvgLength, maxSvgUses] = [100_000, 20]

const pixelBudgets = new AsyncLocalStorage<{ left: number }>()

/** All images that are opened during `draw` share the limit that otherwise applies to each one. */
export function withSharedPixelLimit<T>(draw: () => T): T {
  return pixelBudgets.run({ left: maxPixels }, draw)
}

/**
 * Opens an image that anyone may have sent. A few bytes can claim to be larger than all memory, so its size is checked
 * first. Undefined if the data isn't an image.
 */
export default async function openImage(data: Uint8Array): Promise<Image | undefined> {
  const size = readImageSize(Buffer.from(data.buffer, data.byteOffset, data.length))
  if (!size) return
  const budget = pixelBudgets.getStore() ?? { left: maxPixels }
  budget.left -= size[0] * size[1]
  if (!(budget.left >= 0)) throw new ServiceFault(400, 'There are too many images, or they are too large.')
  return loadImage(data).catch(() => undefined)
}

/** Reads the width and height of an image from its first bytes. */
export function readImageSize(data: Buffer): Size | undefined {
  const startsWith = (text: string, offset = 0) =>
    data.toString('latin1', offset, offset + text.length) === text
  try {
    if (startsWith('\x89PNG')) return [data.readUInt32BE(16), data.readUInt32BE(20)]
    if (startsWith('\xff\xd8')) return readJpegSize(data)
    if (startsWith('GIF8')) return readGifSize(data)
    if (startsWith('WEBP', 8)) return readWebpSize(data)
    if (startsWith('BM')) return [Math.abs(data.readInt32LE(18)), Math.abs(data.readInt32LE(22))]
  } catch (error) {
    // The data ends too early.
    if (error instanceof RangeError) return
    throw error
  }
  // SVG images have no pixels before they are drawn.
  if (/^(\xef\xbb\xbf)?\s*</.test(data.toString('latin1', 0, 100)) && isSimpleSvg(data)) return [0, 0]
}

function readJpegSize(data: Buffer): Size {
  for (let offset = 2; ; ) {
    offset = data.indexOf(0xff, offset)
    if (offset < 0) throw new RangeError('The JPEG file doesn’t specify a size.')
    const marker = data.readUInt8(offset + 1)
    if (marker === 0xff) offset++
    else if (marker < 2 || (marker >= 0xd0 && marker < 0xd9)) offset += 2
    else if (marker >= 0xc0 && marker < 0xd0 && ![0xc4, 0xc8, 0xcc].includes(marker))
      return [data.readUInt16BE(offset + 7), data.readUInt16BE(offset + 5)]
    else offset += 2 + data.readUInt16BE(offset + 2)
  }
}

/** The first frame can extend beyond the size in the file's header. */
function readGifSize(data: Buffer): Size {
  const colorTableSize = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)
  let offset = 13 + colorTableSize(data.readUInt8(10))
  while (data.readUInt8(offset) === 0x21) {
    offset += 2
    while (data.readUInt8(offset)) offset += 1 + data.readUInt8(offset)
    offset++
  }
  const [width, height] = [1, 3].map(
    (position) => data.readUInt16LE(offset + position) + data.readUInt16LE(offset + position + 4),
  )
  return [Math.max(width, data.readUInt16LE(6)), Math.max(height, data.readUInt16LE(8))]
}

function readWebpSize(data: Buffer): Size {
  const kind = data.toString('latin1', 12, 16)
  if (kind === 'VP8X') return [data.readUIntLE(24, 3) + 1, data.readUIntLE(27, 3) + 1]
  if (kind === 'VP8 ') return [data.readUInt16LE(26) & 0x3fff, data.readUInt16LE(28) & 0x3fff]
  const bits = data.readUInt32LE(21)
  return [(bits & 0x3fff) + 1, ((bits >> 14) & 0x3fff) + 1]
}

function isSimpleSvg(data: Buffer): boolean {
  return data.length <= maxSvgLength && (data.toString().match(/[<:]use\b/g) ?? []).length <= maxSvgUses
}
