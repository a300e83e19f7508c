import { promisify } from 'node:util'
import { deflate } from 'node:zlib'
import type { Canvas } from '@napi-rs/canvas'
import { createChunk } from './resolution'

const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
/** Colors are distinguished by this many upper bits of each channel. */
const bits = 5
const maxColors = 256

/** Colors that share an entry in the palette. */
interface Box {
  colors: number[]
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
      const color = keyOf(data[i], data[i + 1], data[i + 2])
      counts[color]++
      for (let channel = 0; channel < 3; channel++) sums[3 * color + channel] += data[i + channel]
    }
  }
  const boxes = [boxOf([...counts.keys()].filter((color) => counts[color]))]
  while (boxes.length < maxColors) {
    boxes.sort((a, b) => b.span - a.span)
    if (!boxes[0].span) break
    const { colors, channel } = boxes.shift()!
    colors.sort((a, b) => channelValue(a, channel) - channelValue(b, channel))
    const total = colors.reduce((sum, color) => sum + Math.sqrt(counts[color]), 0)
    let [weight, splitIndex] = [0, 0]
    while (weight < total / 2) weight += Math.sqrt(counts[colors[splitIndex++]])
    splitIndex = Math.min(colors.length - 1, Math.max(1, splitIndex))
    boxes.push(boxOf(colors.slice(0, splitIndex)), boxOf(colors.slice(splitIndex)))
  }
  const palette = Buffer.alloc(3 * boxes.length)
  const paletteIndexes = new Uint8Array(counts.length)
  for (const [index, { colors }] of boxes.entries()) {
    const count = colors.reduce((sum, color) => sum + counts[color], 0)
    for (const color of colors) paletteIndexes[color] = index
    for (let channel = 0; channel < 3; channel++) {
      const sum = colors.reduce((total, color) => total + sums[3 * color + channel], 0)
      palette[3 * index + channel] = Math.round(sum / count)
    }
  }
  const rows = Buffer.alloc((width + 1) * height)
  for (let y = 0; y < height; y++) {
    for (
      let i = 4 * y * width, offset = y * (width + 1) + 1, end = offset + width;
      offset < end;
      offset++, i += 4
    )
      rows[offset] = paletteIndexes[keyOf(data[i], data[i + 1], data[i + 2])]
  }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width)
  header.writeUInt32BE(height, 4)
  header.set([8, 3, 0, 0, 0], 8)
  return Buffer.concat([
    signature,
    createChunk('IHDR', header),
    createChunk('PLTE', palette),
    createChunk('IDAT', await promisify(deflate)(rows)),
    createChunk('IEND', Buffer.alloc(0)),
  ])
}

function keyOf(red: number, green: number, blue: number): number {
  const lowBits = 8 - bits
  return ((red >> lowBits) << (2 * bits)) | ((green >> lowBits) << bits) | (blue >> lowBits)
}

function channelValue(color: number, channel: number): number {
  return (color >> ((2 - channel) * bits)) & ((1 << bits) - 1)
}

function boxOf(colors: number[]): Box {
  let [widestChannel, span] = [0, 0]
  for (let channel = 0; channel < 3; channel++) {
    let [min, max] = [Infinity, 0]
    for (const color of colors) {
      min = Math.min(min, channelValue(color, channel))
      max = Math.max(max, channelValue(color, channel))
    }
    if (max - min > span) [widestChannel, span] = [channel, max - min]
  }
  return { colors, channel: widestChannel, span }
}
