import type Block from '../Block'
import type { Values } from '../Block'

/** Values are encoded in blocks of about this many pixels on each side. */
const blockSize = 16

/** A buffer that grows as needed. Numbers are little-endian. */
class Writer {
  #bytes = new Uint8Array(1 << 16)
  #view = new DataView(this.#bytes.buffer)
  length = 0

  #reserve(count: number): number {
    const offset = this.length
    this.length += count
    if (this.length > this.#bytes.length) {
      const larger = new Uint8Array(2 * this.length)
      larger.set(this.#bytes)
      this.#bytes = larger
      this.#view = new DataView(larger.buffer)
    }
    return offset
  }

  text(text: string) {
    for (const letter of text) this.byte(letter.charCodeAt(0))
  }
  byte(value: number) {
    const offset = this.#reserve(1)
    this.#view.setUint8(offset, value)
  }
  int16(value: number) {
    const offset = this.#reserve(2)
    this.#view.setInt16(offset, value, true)
  }
  int32(value: number, offset = this.#reserve(4)) {
    this.#view.setInt32(offset, value, true)
  }
  float(value: number, offset = this.#reserve(4)) {
    this.#view.setFloat32(offset, value, true)
  }
  double(value: number) {
    const offset = this.#reserve(8)
    this.#view.setFloat64(offset, value, true)
  }
  finish(): Uint8Array {
    return this.#bytes.subarray(0, this.length)
  }
}

/**
 * Encodes each band as a LERC blob, one after the other. The mask in the first blob applies to all. No value is off by
 * more than `tolerance`.
 */
export default function encodeLerc({ width, height, bands, mask }: Block, tolerance: number): Uint8Array {
  const writer = new Writer()
  for (const [index, band] of bands.entries()) {
    writer.text('CntZImage ')
    for (const number of [11, 8, height, width]) writer.int32(number)
    writer.double(tolerance)
    if (!index) writeMask(writer, mask)
    writeBand(writer, band, mask, width, height, tolerance)
  }
  return writer.finish()
}

function writeMask(writer: Writer, mask: Uint8Array | null): void {
  const isFull = !mask || mask.every(Boolean)
  const isEmpty = !!mask && !mask.some(Boolean)
  writer.int32(0)
  writer.int32(0)
  const sizeOffset = writer.length
  writer.int32(0)
  writer.float(isEmpty ? 0 : 1)
  if (!mask || isFull || isEmpty) return
  const from = writer.length
  const bits = new Uint8Array(Math.ceil(mask.length / 8))
  for (let i = 0; i < mask.length; i++) if (mask[i]) bits[i >> 3] |= 128 >> (i & 7)
  writeRuns(writer, bits)
  writer.int32(writer.length - from, sizeOffset)
}

/** Repeated bytes are written once, after their count as a negative number. */
function writeRuns(writer: Writer, bytes: Uint8Array): void {
  const runLengthAt = (from: number) => {
    let end = from + 1
    while (end < bytes.length && bytes[end] === bytes[from] && end - from < 32767) end++
    return end - from
  }
  let offset = 0
  while (offset < bytes.length) {
    const run = runLengthAt(offset)
    if (run > 4) {
      writer.int16(-run)
      writer.byte(bytes[offset])
      offset += run
      continue
    }
    const from = offset
    while (offset < bytes.length && offset - from < 32000) {
      const next = runLengthAt(offset)
      if (next > 4) break
      offset += next
    }
    writer.int16(offset - from)
    for (let i = from; i < offset; i++) writer.byte(bytes[i])
  }
  writer.int16(-32768)
}

function writeBand(
  writer: Writer,
  band: Values,
  mask: Uint8Array | null,
  width: number,
  height: number,
  tolerance: number,
): void {
  const [blockColumns, blockRows] = [
    Math.max(1, Math.floor(width / blockSize)),
    Math.max(1, Math.floor(height / blockSize)),
  ]
  writer.int32(blockRows)
  writer.int32(blockColumns)
  const sizeOffset = writer.length
  writer.int32(0)
  writer.float(0)
  const from = writer.length
  let max = -Infinity
  const values = new Float32Array(
    (Math.floor(width / blockColumns) + 1) * (Math.floor(height / blockRows) + 1),
  )
  const [blockWidth, blockHeight] = [Math.floor(width / blockColumns), Math.floor(height / blockRows)]
  for (let top = 0; top < height; top += blockHeight) {
    for (let left = 0; left < width; left += blockWidth) {
      let count = 0
      for (let row = top; row < Math.min(height, top + blockHeight); row++) {
        for (
          let index = row * width + left;
          index < row * width + Math.min(width, left + blockWidth);
          index++
        )
          if (!mask || mask[index]) values[count++] = band[index]
      }
      const block = values.subarray(0, count)
      for (const value of block) if (value > max) max = value
      writeBlock(writer, block, tolerance)
    }
  }
  writer.int32(writer.length - from, sizeOffset)
  writer.float(max === -Infinity ? 0 : max, sizeOffset + 4)
}

/** Writes one block: nothing, a single value, steps from the smallest value, or the values as they are. */
function writeBlock(writer: Writer, values: Float32Array, tolerance: number): void {
  let [min, max] = [Infinity, -Infinity]
  for (const value of values) {
    if (value < min) min = value
    if (value > max) max = value
  }
  if (!values.length || (min === 0 && max === 0)) {
    writer.byte(2)
    return
  }
  const steps = Math.round((max - min) / (2 * tolerance))
  if (min === max || (tolerance > 0 && steps === 0)) {
    writeOffset(writer, 3, min)
    return
  }
  if (!(steps < 2 ** 28)) {
    writer.byte(0)
    for (const value of values) writer.float(value)
    return
  }
  writeOffset(writer, 1, min)
  const bits = Math.ceil(Math.log2(steps + 1)) || 1
  const count = values.length
  writer.byte((count < 256 ? 128 : count < 65536 ? 64 : 0) | bits)
  if (count < 256) writer.byte(count)
  else if (count < 65536) writer.int16(count)
  else writer.int32(count)
  let [word, free] = [0, 32]
  for (const value of values) {
    const step = Math.min(steps, Math.round((value - min) / (2 * tolerance)))
    if (free >= bits) {
      free -= bits
      word |= step << free
    } else {
      const rest = bits - free
      word |= step >>> rest
      writer.int32(word)
      free = 32 - rest
      word = step << free
    }
    if (free === 0) {
      writer.int32(word)
      ;[word, free] = [0, 32]
    }
  }
  // Unused bytes at the end are left out.
  const used = Math.ceil((32 - free) / 8)
  for (let byte = 4 - used; byte < 4; byte++) writer.byte((word >>> (8 * byte)) & 255)
}

function writeOffset(writer: Writer, kind: number, offset: number): void {
  if (Number.isInteger(offset) && Math.abs(offset) < 128) {
    writer.byte(kind | 128)
    writer.byte(offset & 255)
  } else if (Number.isInteger(offset) && Math.abs(offset) < 32768) {
    writer.byte(kind | 64)
    writer.int16(offset)
  } else {
    writer.byte(kind)
    writer.float(offset)
  }
}
