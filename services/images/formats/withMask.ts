import { deflateSync } from 'node:zlib'

/**
 * JPEG has no transparency, so the mask follows the end of the image as deflated bits, with 1 where there is a value.
 */
export default function withMask(jpeg: Buffer, mask: Uint8Array): Buffer {
  const bits = Buffer.alloc(Math.ceil(mask.length / 8))
  for (let i = 0; i < mask.length; i++) if (mask[i]) bits[i >> 3] |= 128 >> (i & 7)
  return Buffer.concat([jpeg, deflateSync(bits)])
}
