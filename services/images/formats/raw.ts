import type Block from '../Block'
import { rangeOf, valuesOf } from '../Block'

/** The value for missing data: the largest of an unsigned type, and the smallest of any other. */
function gapOf({ pixelType }: Block): number {
  const [least, most] = rangeOf(pixelType)
  return pixelType.startsWith('U') ? most : least
}

/** Encodes values without a header, either band by band or pixel by pixel. */
export default function encodeRaw(block: Block, isByPixel: boolean, noData?: number): Uint8Array {
  const { bands, mask, pixelType } = block
  const usual = gapOf(block)
  // Clients that read bytes recognize only this value as missing data.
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

/** A value next to the one for missing data. It replaces real values that would look like missing data. */
function besides(gap: number): number {
  return gap > 0 ? gap - 1 : gap + 1
}
