import type Block from '../Block'
import { createValues, rangeOf } from '../Block'

/** The value for missing data: the largest of an unsigned type, and the smallest of any other. */
function noDataValueOf({ pixelType }: Block): number {
  const [min, max] = rangeOf(pixelType)
  return pixelType.startsWith('U') ? max : min
}

/** Encodes values without a header, either band by band or pixel by pixel. */
export default function encodeRaw(block: Block, isInterleaved: boolean, noData?: number): Uint8Array {
  const { bands, mask, pixelType } = block
  const defaultNoDataValue = noDataValueOf(block)
  // Clients that read bytes recognize only this value as missing data.
  const noDataValue = pixelType === 'U8' ? defaultNoDataValue : (noData ?? defaultNoDataValue)
  const length = bands[0].length
  const values = createValues(pixelType, length * bands.length)
  for (const [band, source] of bands.entries()) {
    for (let i = 0; i < length; i++) {
      const value =
        mask && !mask[i] ? noDataValue : source[i] === noDataValue ? avoidNoDataValue(noDataValue) : source[i]
      values[isInterleaved ? i * bands.length + band : band * length + i] = value
    }
  }
  return new Uint8Array(values.buffer)
}

/** A value next to the one for missing data. It replaces real values that would look like missing data. */
function avoidNoDataValue(noDataValue: number): number {
  return noDataValue > 0 ? noDataValue - 1 : noDataValue + 1
}
