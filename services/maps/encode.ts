import type { Canvas } from '@napi-rs/canvas'

export type ImageType = 'image/png' | 'image/jpeg'

/**
 * Maps have areas of one color. Without the filters that photos need, a PNG is smaller and encoded five times as fast.
 */
const png = { compressionLevel: 3, filters: 0x08 }

export default function encode(canvas: Canvas, type: ImageType = 'image/png'): Promise<Buffer> {
  return type === 'image/png' ? canvas.encode('png', png) : canvas.encode('jpeg', 88)
}

/** Like `encode`, but synchronous, for a thread that has nothing else to do. */
export function encodeSync(canvas: Canvas, type: ImageType): Buffer {
  return type === 'image/png' ? canvas.encodeSync('png', png) : canvas.encodeSync('jpeg', 88)
}
