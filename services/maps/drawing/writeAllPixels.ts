import type { SKRSContext2D } from '@napi-rs/canvas'

/**
 * Makes drawing on a new, transparent canvas faster, especially on a large one. Otherwise, the system provides each
 * page of its memory twice: when pixels are first read for blending, and when they are first written.
 */
export default function writeAllPixels(context: SKRSContext2D): void {
  context.clearRect(0, 0, context.canvas.width, context.canvas.height)
}
