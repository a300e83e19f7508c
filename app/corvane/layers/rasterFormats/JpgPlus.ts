import pictureMask from './pictureMask'
import pixelsOf, { channelsOf } from './pixelsOf'

export interface DecodedPicture {
  width: number
  height: number
  pixels: Uint8Array[]
  mask: Uint8Array | null
}

/** Reads a JPEG, and the mask that may follow it. */
export async function decode(bytes: Uint8Array<ArrayBuffer>): Promise<DecodedPicture> {
  const picture = await pixelsOf(bytes, 'image/jpeg')
  const { width, height } = picture
  return {
    width,
    height,
    pixels: channelsOf(picture).slice(0, 3),
    mask: await pictureMask(bytes, width * height),
  }
}

export default { decode }
