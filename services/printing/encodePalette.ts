import { promisify } from 'node:util'
import { deflate } from 'node:zlib'
import type { Canvas } from '@napi-rs/canvas'
import { chunk } from './fineness'

const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
/** Colors are distinguished by this many upper bits of each channel. */
const bits = 5
const mostColours = 256

/** Colors that share an entry in the palette. */
interface Box {
  colours: number[]
  /** The channel in which the colors differ most. */
  channel: number
  span: number
}

/** Encodes an image without transparent parts as a PNG with up to 256 colors, which is a quarter as large. */
export default async function encodePalette(canvas: Canvas): Promise<Buffer> {
  const { width, height } = canvas
  const { data } = canvas.getContext('2d').getImageData(0, 0, width, height)
  const counts = new Uint32Array(1 << (3 * bits))
  const sums = new Float64Array(3 * counts.length)
  for (let y = 0; y < height; y++) {
    for (let i = 4 * y * width, end = i + 4 * width; i < end; i += 4) {
      const colour = keyOf(data[i], data[i + 1], data[i + 2])
      counts[colour]++
      for (let channel = 0; channel < 3; channel++) sums[3 * colour + channel] += data[i + channel]
    }
  }
  const boxes = [boxOf([...counts.keys()].filter((colour) => counts[colour]))]
  while (boxes.length < mostColours) {
    boxes.sort((a, b) => b.span - a.span)
    if (!boxes[0].span) break
    const { colours, channel } = boxes.shift()!
    colours.sort((a, b) => part(a, channel) - part(b, channel))
    const total = colours.reduce((sum, colour) => sum + Math.sqrt(counts[colour]), 0)
    let [half, middle] = [0, 0]
    while (half < total / 2) half += Math.sqrt(counts[colours[middle++]])
    middle = Math.min(colours.length - 1, Math.max(1, middle))
    boxes.push(boxOf(colours.slice(0, middle)), boxOf(colours.slice(middle)))
  }
  const palette = Buffer.alloc(3 * boxes.length)
  const places = new Uint8Array(counts.length)
  for (const [place, { colours }] of boxes.entries()) {
    const count = colours.reduce((sum, colour) => sum + counts[colour], 0)
    for (const colour of colours) places[colour] = place
    for (let channel = 0; channel < 3; channel++) {
      const sum = colours.reduce((all, colour) => all + sums[3 * colour + channel], 0)
      palette[3 * place + channel] = Math.round(sum / count)
    }
  }
  const rows = Buffer.alloc((width + 1) * height)
  for (let y = 0; y < height; y++) {
    for (let i = 4 * y * width, at = y * (width + 1) + 1, end = at + width; at < end; at++, i += 4)
      rows[at] = places[keyOf(data[i], data[i + 1], data[i + 2])]
  }
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width)
  head.writeUInt32BE(height, 4)
  head.set([8, 3, 0, 0, 0], 8)
  return Buffer.concat([
    signature,
    chunk('IHDR', head),
    chunk('PLTE', palette),
    chunk('IDAT', await promisify(deflate)(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

function keyOf(red: number, green: number, blue: number): number {
  const rest = 8 - bits
  return ((red >> rest) << (2 * bits)) | ((green >> rest) << bits) | (blue >> rest)
}

function part(colour: number, channel: number): number {
  return (colour >> ((2 - channel) * bits)) & ((1 << bits) - 1)
}

function boxOf(colours: number[]): Box {
  let [widest, span] = [0, 0]
  for (let channel = 0; channel < 3; channel++) {
    let [least, most] = [Infinity, 0]
    for (const colour of colours) {
      least = Math.min(least, part(colour, channel))
      most = Math.max(most, part(colour, channel))
    }
    if (most - least > span) [widest, span] = [channel, most - least]
  }
  return { colours, channel: widest, span }
}
