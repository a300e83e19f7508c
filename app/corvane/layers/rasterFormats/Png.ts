import decodePixels, { splitChannels } from './decodePixels'
import type { DecodedImage } from './JpgPlus'

/** Reads a PNG. Transparent pixels have no value. */
export async function decode(bytes: Uint8Array<ArrayBuffer>): Promise<DecodedImage> {
  const imageData = await decodePixels(bytes, 'image/png')
  const { width, height } = imageData
  const [red, green, blue, alpha] = splitChannels(imageData)
  return { width, height, pixels: [red!, green!, blue!], mask: alpha! }
}

export default { decode }
