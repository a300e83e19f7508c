import { isSize } from '../PixelBlock'
import detectFormat from './detectFormat'
import readJpegMask from './readJpegMask'

interface Options {
  ctx: CanvasRenderingContext2D
  /** Aborted if the image is no longer needed, so that it isn't drawn. */
  signal?: AbortSignal
}

/** Lets the browser decode an image directly onto a canvas. */
export default class ImageCanvasDecoder {
  constructor(private options: Options) {}

  async decode(
    data: ArrayBuffer | Uint8Array<ArrayBuffer>,
    { width, height }: { width: number; height: number },
  ): Promise<void> {
    const { ctx, signal } = this.options
    if (!isSize(width) || !isSize(height))
      throw new Error('Native decoding requires the image format, width and height')
    const bytes = data instanceof Uint8Array ? data : new Uint8Array(data)
    const format = detectFormat(bytes)
    if (format !== 'jpeg' && format !== 'png') throw new Error('invalid format')
    const [image, mask] = await Promise.all([
      createImageBitmap(new Blob([bytes], { type: `image/${format}` })).catch(() => {
        throw new Error('cannot load image')
      }),
      format === 'jpeg' ? readJpegMask(bytes, width * height) : null,
    ])
    try {
      signal?.throwIfAborted()
      ctx.clearRect(0, 0, width, height)
      ctx.drawImage(image, 0, 0)
      if (!mask) return
      const pixels = ctx.getImageData(0, 0, width, height)
      for (let i = 0; i < mask.length; i++) pixels.data[4 * i + 3] = mask[i] ? 255 : 0
      ctx.putImageData(pixels, 0, 0)
    } finally {
      image.close()
    }
  }
}
