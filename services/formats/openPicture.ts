import { AsyncLocalStorage } from 'node:async_hooks'
import { type Image, loadImage } from '@napi-rs/canvas'
import ServiceFault from '../ServiceFault'

type Sides = [width: number, height: number]

/** The maximum number of pixels of all images in one drawing. Each takes four bytes. */
const mostPixels = 160_000_000
/**
 * The limits for SVG files. Drawing time grows with the square of the number of lines, and even faster with references
 * to parts that have references themselves.
 */
const [longestDrawing, mostUses] = [100_000, 20]

const drawings = new AsyncLocalStorage<{ left: number }>()

/** All images that are opened during `draw` share the limit that otherwise applies to each one. */
export function sharingRoom<T>(draw: () => T): T {
  return drawings.run({ left: mostPixels }, draw)
}

/**
 * Opens an image that anyone may have sent. A few bytes can claim to be larger than all memory, so its size is checked
 * first. Undefined if the data isn't an image.
 */
export default async function openPicture(data: Uint8Array): Promise<Image | undefined> {
  const sides = sidesOf(Buffer.from(data.buffer, data.byteOffset, data.length))
  if (!sides) return
  const room = drawings.getStore() ?? { left: mostPixels }
  room.left -= sides[0] * sides[1]
  if (!(room.left >= 0)) throw new ServiceFault(400, 'There are too many images, or they are too large.')
  return loadImage(data).catch(() => undefined)
}

/** Reads the width and height of an image from its first bytes. */
export function sidesOf(data: Buffer): Sides | undefined {
  const begins = (text: string, at = 0) => data.toString('latin1', at, at + text.length) === text
  try {
    if (begins('\x89PNG')) return [data.readUInt32BE(16), data.readUInt32BE(20)]
    if (begins('\xff\xd8')) return sidesOfJpeg(data)
    if (begins('GIF8')) return sidesOfGif(data)
    if (begins('WEBP', 8)) return sidesOfWebp(data)
    if (begins('BM')) return [Math.abs(data.readInt32LE(18)), Math.abs(data.readInt32LE(22))]
  } catch (error) {
    // The data ends too early.
    if (error instanceof RangeError) return
    throw error
  }
  // SVG images have no pixels before they are drawn.
  if (/^(\xef\xbb\xbf)?\s*</.test(data.toString('latin1', 0, 100)) && isPlain(data)) return [0, 0]
}

function sidesOfJpeg(data: Buffer): Sides {
  for (let at = 2; ; ) {
    at = data.indexOf(0xff, at)
    if (at < 0) throw new RangeError('The JPEG file doesn’t specify a size.')
    const mark = data.readUInt8(at + 1)
    if (mark === 0xff) at++
    else if (mark < 2 || (mark >= 0xd0 && mark < 0xd9)) at += 2
    else if (mark >= 0xc0 && mark < 0xd0 && ![0xc4, 0xc8, 0xcc].includes(mark))
      return [data.readUInt16BE(at + 7), data.readUInt16BE(at + 5)]
    else at += 2 + data.readUInt16BE(at + 2)
  }
}

/** The first frame can extend beyond the size in the file's header. */
function sidesOfGif(data: Buffer): Sides {
  const colours = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)
  let at = 13 + colours(data.readUInt8(10))
  while (data.readUInt8(at) === 0x21) {
    at += 2
    while (data.readUInt8(at)) at += 1 + data.readUInt8(at)
    at++
  }
  const [width, height] = [1, 3].map(
    (place) => data.readUInt16LE(at + place) + data.readUInt16LE(at + place + 4),
  )
  return [Math.max(width, data.readUInt16LE(6)), Math.max(height, data.readUInt16LE(8))]
}

function sidesOfWebp(data: Buffer): Sides {
  const kind = data.toString('latin1', 12, 16)
  if (kind === 'VP8X') return [data.readUIntLE(24, 3) + 1, data.readUIntLE(27, 3) + 1]
  if (kind === 'VP8 ') return [data.readUInt16LE(26) & 0x3fff, data.readUInt16LE(28) & 0x3fff]
  const bits = data.readUInt32LE(21)
  return [(bits & 0x3fff) + 1, ((bits >> 14) & 0x3fff) + 1]
}

function isPlain(data: Buffer): boolean {
  return data.length <= longestDrawing && (data.toString().match(/[<:]use\b/g) ?? []).length <= mostUses
}
