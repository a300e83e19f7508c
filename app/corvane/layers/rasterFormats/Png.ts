import type { DecodedPicture } from './JpgPlus'
import pixelsOf, { channelsOf } from './pixelsOf'

/** Reads a PNG. Transparent pixels have no value. */
export async function decode(bytes: Uint8Array<ArrayBuffer>): Promise<DecodedPicture> {
  const picture = await pixelsOf(bytes, 'image/png')
  const { width, height } = picture
  const [red, green, blue, alpha] = channelsOf(picture)
  return { width, height, pixels: [red!, green!, blue!], mask: alpha! }
}

export default { decode }
