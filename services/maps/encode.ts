import type { Canvas } from '@napi-rs/canvas'

export type PictureType = 'image/png' | 'image/jpeg'

/** Maps have even colours: without the filters that photographs need, a PNG is smaller and made five times as fast. */
const png = { compressionLevel: 3, filters: 0x08 }

export default function encode(canvas: Canvas, type: PictureType = 'image/png'): Promise<Buffer> {
  return type === 'image/png' ? canvas.encode('png', png) : canvas.encode('jpeg', 88)
}

/** The same within a thread that has nothing else to do. */
export function encodeHere(canvas: Canvas, type: PictureType): Buffer {
  return type === 'image/png' ? canvas.encodeSync('png', png) : canvas.encodeSync('jpeg', 88)
}
