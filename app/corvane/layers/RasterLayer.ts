import { abortable } from '../deferredUtils'
import type Extent from '../geometry/Extent'
import { explainMissingData } from '../io/readResponse'
import ServiceError from '../io/ServiceError'
import ImageServiceLayerMixin, { type ImageServiceOptions } from './ImageServiceLayerMixin'
import type { PrintSource } from './layer'
import PixelBlock, { statisticsOf } from './PixelBlock'
import type { PixelData } from './pixelFilters/VectorFieldPixelFilter'
import type { ReadOptions } from './Raster'
import { splitChannels } from './rasterFormats/decodePixels'
import ImageCanvasDecoder from './rasterFormats/ImageCanvasDecoder'

interface Options extends ImageServiceOptions {
  /** Set this to false to draw the layer yourself, with `getContext`. */
  drawMode?: boolean
  drawType?: string
}

/** The values of an image service, colored in the page. */
export default class RasterLayer extends ImageServiceLayerMixin {
  readonly declaredClass: string = 'corvane.layers.RasterLayer'
  override readonly hasRecords = false
  drawMode: boolean
  drawType: string

  constructor(url: string, options: Options = {}) {
    super(url, options)
    this.drawMode = options.drawMode ?? true
    this.drawType = options.drawType ?? '2d'
    if (!this.format) this.setImageFormat('LERC', true)
    this.loadDescription(options)
  }

  setDrawMode(drawMode: boolean): void {
    this.drawMode = drawMode
  }

  /** The context of the canvas that the map shows. What you draw there appears with the next frame. */
  getContext(): RenderingContext | null {
    const context = this.canvas?.getContext(this.drawType) ?? null
    if (this.canvas && !context)
      console.error('Unable to create the context. This browser might not support <canvas> elements.')
    requestAnimationFrame(() => this.engineLayer.changed())
    return context
  }

  /** The service's legend doesn't fit values that the page has filtered. */
  override get hasLegend(): boolean {
    return super.hasLegend && !this.pixelFilter
  }

  /** The service can't print what a pixel filter or other code in the page draws. */
  override _printSource(showLabels: boolean): PrintSource | null {
    return this.pixelFilter || !this.drawMode ? null : super._printSource(showLabels)
  }

  clear(): void {
    if (this.drawType !== '2d' || !this.canvas) return
    const { width, height } = this.canvas
    ;(this.getContext() as CanvasRenderingContext2D).clearRect(0, 0, width, height)
  }

  protected override async loadImage(
    extent: Extent,
    width: number,
    height: number,
    signal: AbortSignal,
  ): Promise<HTMLCanvasElement | null> {
    const imageServiceParameters = { ...this.getRequestParameters(extent, width, height), extent }
    const [columns, rows] = String(imageServiceParameters['size' as never])
      .split(',')
      .map(Number) as [number, number]
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: columns, height: rows })
    const context = canvas.getContext('2d')!
    const options: ReadOptions = { imageServiceParameters, pixelType: this.pixelType }
    const isDecodedByBrowser = this._isBrowserDecoding()
    if (isDecodedByBrowser) {
      const decoder = new ImageCanvasDecoder({ ctx: context, signal })
      options.decodeFunc = async (bytes, size) => {
        await decoder.decode(bytes, size)
        return null
      }
    }
    let data: PixelData
    try {
      data = await abortable(this.raster.read(options), signal)
    } catch (error) {
      throw withReadableMessage(error as Error)
    }
    signal.throwIfAborted()
    const { pixelBlock } = this.applyPixelFilter(data)
    if (!this.drawMode || this.drawType !== '2d') return null
    if (isDecodedByBrowser) return canvas
    if (!pixelBlock) return null
    context.putImageData(new ImageData(this.#withColorRange(pixelBlock).getAsRGBA(), columns, rows), 0, 0)
    return canvas
  }

  /** Whether no filter needs the values, so that the browser can decode the images itself. */
  _isBrowserDecoding(): boolean {
    return /^(jpe?g|jpgpng|png(8|24|32)?)$/i.test(this.format ?? '') && !this.pixelFilter
  }

  /** The pixel values of an image that the browser has decoded. Transparent pixels are masked. */
  _getPixelBlock(context: CanvasRenderingContext2D, width: number, height: number): PixelBlock {
    const [red, green, blue, alpha] = splitChannels(context.getImageData(0, 0, width, height))
    const pixels = [red!, green!, blue!]
    const mask = alpha!.map((value) => value & 1)
    return new PixelBlock({
      width,
      height,
      pixelType: 'U8',
      pixels,
      mask,
      statistics: pixels.map(statisticsOf),
    })
  }

  /**
   * Adds the range that determines the colors of the values. The service's own range, if known, keeps colors the same
   * everywhere on the map, and consistent with the legend.
   */
  #withColorRange(block: PixelBlock): PixelBlock {
    const { pixels, statistics } = block
    const functionName = this.renderingRule?.functionName?.toLowerCase() ?? 'none'
    const bandIndexes = pixels.length > 2 ? [0, 1, 2] : [0]
    const bands = bandIndexes.flatMap((index) => this.bands[this.bandIds?.[index] ?? index] ?? [])
    const [minima, maxima] = [bands.map(({ min }) => min), bands.map(({ max }) => max)]
    const hasServiceRange =
      bands.length === bandIndexes.length &&
      [...minima, ...maxima].every((value) => value != null) &&
      functionName === 'none' &&
      !this.pixelFilter
    const ranges = hasServiceRange
      ? [{ minValue: Math.min(...(minima as number[])), maxValue: Math.max(...(maxima as number[])) }]
      : statistics
    const isColorImage =
      pixels.length > 2 && ranges.every(({ minValue, maxValue }) => minValue >= 0 && maxValue <= 255)
    return Object.assign(new PixelBlock(), block, {
      ...(isColorImage && { pixelType: 'U8' }),
      statistics: ranges,
    })
  }
}

/** Extracts the message from JSON or HTML that a server sent instead of pixels. */
function withReadableMessage(error: Error): Error {
  const text = error.message.trim()
  if (!/^[<{]/.test(text)) return error
  return new ServiceError(/"message"\s*:\s*"([^"]+)"/.exec(text)?.[1] ?? explainMissingData(text))
}
