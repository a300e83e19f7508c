import type Block from '../Block'
import { rangeOf, valuesOf } from '../Block'

/** What stands where there is no value: the largest one, or the smallest of types with a sign. */
function gapOf({ pixelType }: Block): number {
  const [least, most] = rangeOf(pixelType)
  return pixelType.startsWith('U') ? most : least
}

/** Bare values: one band after the other, or all bands of a pixel together. */
export default function encodeRaw(block: Block, isByPixel: boolean, noData?: number): Uint8Array {
  const { bands, mask, pixelType } = block
  const usual = gapOf(block)
  // Readers of bytes know no other sign for a gap.
  const gap = pixelType === 'U8' ? usual : (noData ?? usual)
  const length = bands[0].length
  const values = valuesOf(pixelType, length * bands.length)
  for (const [band, from] of bands.entries()) {
    for (let i = 0; i < length; i++) {
      const value = mask && !mask[i] ? gap : from[i] === gap ? besides(gap) : from[i]
      values[isByPixel ? i * bands.length + band : band * length + i] = value
    }
  }
  return new Uint8Array(values.buffer)
}

/** A real value that looks like a gap moves by the least that there is. */
function besides(gap: number): number {
  return gap > 0 ? gap - 1 : gap + 1
}
