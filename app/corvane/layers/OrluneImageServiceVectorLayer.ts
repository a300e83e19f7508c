import { abortable } from '../deferredUtils'
import Extent from '../geometry/Extent'
import type { RendererJSON } from '../renderers/Renderer'
import VectorFieldRenderer from '../renderers/VectorFieldRenderer'
import LookCache from './drawing/looks'
import ImageServiceLayerMixin, { type ImageServiceOptions } from './ImageServiceLayerMixin'
import type PixelBlock from './PixelBlock'
import type { PixelData } from './pixelFilters/VectorFieldPixelFilter'

interface Options extends ImageServiceOptions {
  /** The web map's settings for the layer. */
  layerDefinition?: { drawingInfo?: { renderer?: RendererJSON | null } | null } | null
}

/** An image service that provides the strength and direction of a flow, drawn as arrows. */
export default class OrluneImageServiceVectorLayer extends ImageServiceLayerMixin {
  readonly declaredClass: string = 'corvane.layers.OrluneImageServiceVectorLayer'
  renderer: VectorFieldRenderer | null = null
  #looks = new LookCache(() => this.requestRedraw())

  constructor(url: string, options: Options = {}) {
    super(url, options)
    this.setImageFormat('LERC', true)
    const json = options.layerDefinition?.drawingInfo?.renderer
    this.once('load', () => {
      // The bands' maxima may be at different locations, but combined they are a good estimate of the maximum.
      const maxima = this.bands.map(({ min = 0, max = 0 }) => Math.max(Math.abs(min), Math.abs(max)))
      this.renderer ??= new VectorFieldRenderer(json ?? {}, Math.hypot(...maxima) || 1)
    })
    this.loadDescription(options)
  }

  setRenderer(renderer: VectorFieldRenderer): void {
    this.renderer = renderer
    this.#looks.clear()
    this.requestRedraw()
    this.onDrawingChange()
  }

  /** The service can't draw the arrows: it only has the values. */
  override _printSource(): null {
    return null
  }

  protected override async loadImage(
    view: Extent,
    width: number,
    height: number,
    signal: AbortSignal,
  ): Promise<HTMLCanvasElement | null> {
    const { renderer, pixelRatio } = this
    if (!renderer) return null
    // Align the arrows with the map's coordinates, so that they stay in place when the map moves.
    const cellSize = (renderer.symbolTileSize * pixelRatio * view.getWidth()) / width
    const [left, bottom] = [view.xmin, view.ymin].map((value) => Math.floor(value / cellSize) - 1)
    const [right, top] = [view.xmax, view.ymax].map((value) => Math.ceil(value / cellSize) + 1)
    const [columns, rows] = [right! - left!, top! - bottom!]
    const extent = new Extent(
      left! * cellSize,
      bottom! * cellSize,
      right! * cellSize,
      top! * cellSize,
      view.spatialReference,
    )
    const imageServiceParameters = { ...this.getRequestParameters(extent, columns, rows), extent }
    const { pixelType } = this
    const rawData = await abortable(this.raster.read({ imageServiceParameters, pixelType }), signal)
    signal.throwIfAborted()
    const data = this.applyPixelFilter(rawData)
    if (!data.pixelBlock) return null

    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width, height })
    const pixelsPerUnit = width / view.getWidth()
    this.#paint(canvas.getContext('2d')!, data as PixelData & { pixelBlock: PixelBlock }, (x, y) => [
      (x - view.xmin) * pixelsPerUnit,
      (view.ymax - y) * pixelsPerUnit,
    ])
    return canvas
  }

  #paint(
    context: CanvasRenderingContext2D,
    { pixelBlock, locations = [] }: PixelData & { pixelBlock: PixelBlock },
    toPixel: (x: number, y: number) => [number, number],
  ): void {
    const { pixelRatio } = this
    const renderer = this.renderer!
    const [magnitudes, directions] = pixelBlock.pixels
    const offset = this.vectorFieldPixelFilter?.isFlowFrom ? 180 : 0
    for (const [index, [x, y]] of locations.entries()) {
      const Magnitude = magnitudes![index]!
      if ((pixelBlock.mask && !pixelBlock.mask[index]) || !(Magnitude > 0)) continue
      const attributes = { Magnitude, Direction: directions![index]! + offset }
      const look = this.#looks.get(renderer.getSymbol(), renderer.getVisuals({ attributes }, 0))
      context.setTransform(pixelRatio, 0, 0, pixelRatio, ...toPixel(x, y))
      context.rotate(look.angle)
      look.mark?.paint(context)
    }
  }
}
