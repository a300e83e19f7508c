/** Has the browser decode an image, and keeps the colors of transparent pixels. */
export default async function pixelsOf(bytes: Uint8Array<ArrayBuffer>, type: string): Promise<ImageData> {
  const picture = await createImageBitmap(new Blob([bytes], { type }), {
    premultiplyAlpha: 'none',
    colorSpaceConversion: 'none',
  })
  try {
    const context = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!
    context.drawImage(picture, 0, 0)
    return context.getImageData(0, 0, picture.width, picture.height)
  } finally {
    picture.close()
  }
}

/** Separate arrays of red, green, blue, and alpha. */
export function channelsOf({ data }: ImageData): Uint8Array[] {
  const length = data.length / 4
  const channels = Array.from({ length: 4 }, () => new Uint8Array(length))
  for (let i = 0; i < length; i++)
    for (let band = 0; band < 4; band++) channels[band]![i] = data[4 * i + band]!
  return channels
}
