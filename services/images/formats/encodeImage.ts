import { createCanvas } from '@napi-rs/canvas'
import { encodeSync } from '../../maps/encode'
import type Block from '../Block'
import withMask from './withMask'

/** "jpgpng" is a JPEG if the whole image is opaque, and otherwise a PNG, which can have gaps. */
export default function encodeImage(
  { bands, mask, alpha, width, height }: Block,
  format: string,
): Uint8Array {
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  const imageData = context.createImageData(width, height)
  const { data } = imageData
  let isOpaque = true
  for (let i = 0; i < width * height; i++) {
    const opacity = mask && !mask[i] ? 0 : alpha ? alpha[i] : 255
    if (opacity < 255) isOpaque = false
    if (mask && !mask[i]) continue
    for (let band = 0; band < 3; band++) data[4 * i + band] = bands[band][i]
    data[4 * i + 3] = opacity
  }
  context.putImageData(imageData, 0, 0)
  const isJpeg = /^jpe?g$/.test(format) || (format === 'jpgpng' && isOpaque)
  if (!isJpeg) return encodeSync(canvas, 'image/png')
  const jpeg = encodeSync(canvas, 'image/jpeg')
  return mask?.includes(0) ? withMask(jpeg, mask) : jpeg
}
