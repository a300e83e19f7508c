import type { PixelArray } from '../PixelBlock'

type ArrayKind = new (length: number | ArrayBuffer) => PixelArray

/** The type of array for the values of a pixel type, and the value that stands for no data. */
export interface PixelKind {
  pixelType: string
  array: ArrayKind & { readonly BYTES_PER_ELEMENT: number }
  noDataValue: number | undefined
}

const kinds: Record<string, [array: unknown, noData: number]> = {
  U16: [Uint16Array, 65535],
  U32: [Uint32Array, 4294967295],
  S8: [Int8Array, -128],
  S16: [Int16Array, -32768],
  S32: [Int32Array, -2147483648],
}

export default function getPixelKind(pixelType: string, noData?: number | null): PixelKind {
  if (/^U[1248]$/.test(pixelType)) return { pixelType: 'U8', array: Uint8Array as never, noDataValue: 255 }
  const [array, defaultNoData] = kinds[pixelType] ?? [Float32Array, undefined]
  return { pixelType, array: array as never, noDataValue: noData ?? defaultNoData }
}
