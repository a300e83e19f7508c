import decodePixels, { splitChannels } from './decodePixels'
import readJpegMask from './readJpegMask'

export interface DecodedImage {
  width: number
  height: number
  pixels: Uint8Array[]
  mask: Uint8Array | null
}

/** Reads a JPEG, and the mask that may follow it. */
export async function decode(bytes: Uint8Array<ArrayBuffer>): Promise<DecodedImage> {
  const imageData = await decodePixels(bytes, 'image/jpeg')
  const { width, height } = imageData
  return {
    width,
    height,
    pixels: splitChannels(imageData).slice(0, 3),
    mask: await readJpegMask(bytes, width * height),
  }
}

export default { decode }
