const arrays = {
  U8: Uint8Array,
  U16: Uint16Array,
  U32: Uint32Array,
  S8: Int8Array,
  S16: Int16Array,
  S32: Int32Array,
  F32: Float32Array,
  F64: Float64Array,
}

export type PixelType = keyof typeof arrays
export type Values = InstanceType<(typeof arrays)[PixelType]>

/** The pixels of a frame: a list of values for each band, row by row from the north. */
export default interface Block {
  width: number
  height: number
  pixelType: PixelType
  bands: Values[]
  /** 0 for pixels without a value. If there is no mask, all pixels have one. */
  mask: Uint8Array | null
  /** The opacity of the colors, for results that are only shown as images. */
  alpha?: Uint8Array
}

export const isPixelType = (name: string): name is PixelType => Object.hasOwn(arrays, name)

export function createValues(pixelType: PixelType, length: number): Values {
  return new arrays[pixelType](length)
}

/** The smallest and the largest value of a pixel type. */
export function rangeOf(pixelType: PixelType): [number, number] {
  if (pixelType.startsWith('F')) return [-3.4028234663852886e38, 3.4028234663852886e38]
  const bits = Number(pixelType.slice(1))
  return pixelType.startsWith('U') ? [0, 2 ** bits - 1] : [-(2 ** (bits - 1)), 2 ** (bits - 1) - 1]
}

/** Converts values to another type. Those outside its range get its smallest or largest value. */
export function convertBlock(block: Block, pixelType: PixelType): Block {
  if (block.pixelType === pixelType) return block
  const [min, max] = rangeOf(pixelType)
  const isInteger = !pixelType.startsWith('F')
  const bands = block.bands.map((band) => {
    const values = createValues(pixelType, band.length)
    for (let i = 0; i < band.length; i++) {
      const value = Math.max(min, Math.min(max, band[i]))
      values[i] = isInteger ? Math.round(value) : value
    }
    return values
  })
  return { ...block, pixelType, bands }
}
