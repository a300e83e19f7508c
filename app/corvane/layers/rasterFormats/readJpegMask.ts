import { inflate } from './Zlib'

/** The compressed mask of valid pixels after the end of a JPEG; null if there is none, or it can't be read. */
export default async function readJpegMask(
  bytes: Uint8Array<ArrayBuffer>,
  length: number,
): Promise<Uint8Array | null> {
  const half = Math.round(bytes.length / 2)
  let end = half + (half % 2)
  while (end < bytes.length - 2 && !(bytes[end] === 255 && bytes[end + 1] === 217)) end++
  if (bytes.length - (end + 2) <= 1) return null
  try {
    const bits = await inflate(bytes.slice(end + 2))
    return Uint8Array.from({ length }, (_, index) => (bits[index >> 3]! >> (7 - (index & 7))) & 1)
  } catch {
    return null
  }
}
