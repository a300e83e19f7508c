/** Lets the browser decode an image, and keeps the colors of transparent pixels. */
export default async function decodePixels(bytes: Uint8Array<ArrayBuffer>, type: string): Promise<ImageData> {
  const image = await createImageBitmap(new Blob([bytes], { type }), {
    premultiplyAlpha: 'none',
    colorSpaceConversion: 'none',
  })
  try {
    const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!
    context.drawImage(image, 0, 0)
    return context.getImageData(0, 0, image.width, image.height)
  } finally {
    image.close()
  }
}

/** Separate arrays of red, green, blue, and alpha. */
export function splitChannels({ data }: ImageData): Uint8Array[] {
  const length = data.length / 4
  const channels = Array.from({ length: 4 }, () => new Uint8Array(length))
  for (let i = 0; i < length; i++)
    for (let band = 0; band < 4; band++) channels[band]![i] = data[4 * i + band]!
  return channels
}
