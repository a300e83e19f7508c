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
  /** 0 where there is no value; all pixels have one without it. */
  mask: Uint8Array | null
  /** How much of the ground a colour covers, for what only pictures show. */
  alpha?: Uint8Array
}

export const isPixelType = (name: string): name is PixelType => Object.hasOwn(arrays, name)

export function valuesOf(pixelType: PixelType, length: number): Values {
  return new arrays[pixelType](length)
}

/** The largest and the smallest value of a type, of which the first stands for "nothing here". */
export function rangeOf(pixelType: PixelType): [number, number] {
  if (pixelType.startsWith('F')) return [-3.4028234663852886e38, 3.4028234663852886e38]
  const bits = Number(pixelType.slice(1))
  return pixelType.startsWith('U') ? [0, 2 ** bits - 1] : [-(2 ** (bits - 1)), 2 ** (bits - 1) - 1]
}

/** The same values in another type, at its ends where they lie beyond. */
export function converted(block: Block, pixelType: PixelType): Block {
  if (block.pixelType === pixelType) return block
  const [least, most] = rangeOf(pixelType)
  const isWhole = !pixelType.startsWith('F')
  const bands = block.bands.map((band) => {
    const values = valuesOf(pixelType, band.length)
    for (let i = 0; i < band.length; i++) {
      const value = Math.max(least, Math.min(most, band[i]))
      values[i] = isWhole ? Math.round(value) : value
    }
    return values
  })
  return { ...block, pixelType, bands }
}
