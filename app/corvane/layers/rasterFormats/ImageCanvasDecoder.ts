import { isSize } from '../PixelBlock'
import detect from './detect'
import pictureMask from './pictureMask'

interface Options {
  ctx: CanvasRenderingContext2D
  /** Aborted if the image is no longer needed, so that it isn't drawn. */
  signal?: AbortSignal
}

/** Has the browser decode an image directly onto a canvas. */
export default class ImageCanvasDecoder {
  constructor(private options: Options) {}

  async decode(
    answer: ArrayBuffer | Uint8Array<ArrayBuffer>,
    { width, height }: { width: number; height: number },
  ): Promise<void> {
    const { ctx, signal } = this.options
    if (!isSize(width) || !isSize(height))
      throw new Error('Native decoding requires the image format, width and height')
    const bytes = answer instanceof Uint8Array ? answer : new Uint8Array(answer)
    const format = detect(bytes)
    if (format !== 'jpeg' && format !== 'png') throw new Error('invalid format')
    const [picture, mask] = await Promise.all([
      createImageBitmap(new Blob([bytes], { type: `image/${format}` })).catch(() => {
        throw new Error('cannot load image')
      }),
      format === 'jpeg' ? pictureMask(bytes, width * height) : null,
    ])
    try {
      signal?.throwIfAborted()
      ctx.clearRect(0, 0, width, height)
      ctx.drawImage(picture, 0, 0)
      if (!mask) return
      const pixels = ctx.getImageData(0, 0, width, height)
      for (let i = 0; i < mask.length; i++) pixels.data[4 * i + 3] = mask[i] ? 255 : 0
      ctx.putImageData(pixels, 0, 0)
    } finally {
      picture.close()
    }
  }
}
