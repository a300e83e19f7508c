import ImageLayer from 'ol/layer/Image'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import Extent from '../geometry/Extent'
import { worldParts, worldWidth } from '../geometry/worlds'
import type CorvaneMap from '../map'
import engineProjection from '../map/engineProjection'
import request, { ServiceError } from '../request'
import type SpatialReference from '../SpatialReference'
import { urlToObject } from '../urlUtils'
import { fetchImage, noImage } from './images'
import LoadCounter from './LoadCounter'
import Layer, { createClassName, type LayerEvents, type LayerOptions } from './layer'
import MapImage, { type MapImageJSON } from './MapImage'
import ViewImageSource, { type LoadedImage } from './ViewImageSource'

/**
 * Base of all layers that a server draws as a single image of the view. A subclass calls `finishLoad`, and provides the
 * URL of each image.
 */
export default abstract class DynamicMapServiceLayer<
  Events extends LayerEvents = LayerEvents,
> extends Layer<Events> {
  override readonly engineLayer: ImageLayer<ViewImageSource>
  /** Device pixels per CSS pixel that images are requested for. */
  protected pixelRatio = 1
  /** The canvas of the last view. */
  protected canvas: HTMLCanvasElement | null = null
  #source: ViewImageSource | null = null
  #abortController: AbortController | null = null
  #loadCounter = new LoadCounter(
    () => this.onUpdateStart(),
    (error) => {
      this._setDrawingResult(error)
      this.onUpdateEnd(error)
    },
  )
  /** An error that a subclass has already reported. */
  #reportedError: Error | null = null

  constructor(url: string | null, options: LayerOptions = {}) {
    super(url, options)
    this.engineLayer = new ImageLayer({ className: createClassName(options.className) })
  }

  /** Passes the URL of a view's image to `callback`, or null if there is nothing to draw. */
  abstract getImageUrl(
    extent: Extent,
    width: number,
    height: number,
    callback: (url: string | null) => void,
  ): void

  /** Makes the server redraw the view. The old image stays until the new one has loaded. */
  override refresh(): void {
    this.requestRedraw()
  }

  protected override requestRedraw(): void {
    this.#source?.expire()
    this.engineLayer.changed()
  }

  /** The coordinate system of the images. The browser reprojects them if the map has another one. */
  protected getImageReference(map: CorvaneMap): SpatialReference {
    return map.spatialReference
  }

  /** Requests images in the coordinate system that suits the map best now. */
  protected updateSource(map: CorvaneMap): void {
    const reference = this.getImageReference(map)
    this.#source = new ViewImageSource(
      (...view) => this.#draw(reference, ...view),
      reference.equals(map.spatialReference) ? undefined : engineProjection(reference),
    )
    this.engineLayer.setSource(this.#source)
  }

  override _setMap(map: CorvaneMap): void {
    this.updateSource(map)
    super._setMap(map)
  }

  override _unsetMap(map: CorvaneMap): void {
    super._unsetMap(map)
    this.#abortController?.abort()
    this.engineLayer.setSource(null)
    this.#source = null
    this.canvas = null
  }

  /** Requests an image in JSON form, with its URL or its data. */
  protected async requestMapImage(
    imageUrl: string,
    content: Record<string, unknown>,
    callback?: (image: MapImage) => void,
  ): Promise<MapImage> {
    const { query: urlQuery } = urlToObject(this.url ?? '')
    const response = await request<MapImageJSON | null>({ url: imageUrl, content, urlQuery })
    const image = new MapImage(response ?? {})
    if (!image.href) throw new ServiceError(noImage)
    callback?.(image)
    return image
  }

  async #draw(
    reference: SpatialReference,
    view: number[],
    resolution: number,
    pixelRatio: number,
  ): Promise<LoadedImage> {
    const [xmin, ymin, xmax, ymax] = view as [number, number, number, number]
    const canvas = document.createElement('canvas')
    canvas.width = Math.round(((xmax - xmin) / resolution) * pixelRatio)
    canvas.height = Math.round(((ymax - ymin) / resolution) * pixelRatio)
    const map = this._map
    if (!map || !canvas.width || !canvas.height) return canvas
    this.pixelRatio = pixelRatio
    this.canvas = canvas
    // Cancel the request for the previous view.
    this.#abortController?.abort()
    const { signal } = (this.#abortController = new AbortController())
    this.#loadCounter.begin()
    let result: LoadedImage = canvas
    try {
      const world = map.wrapAround180 ? worldWidth(reference) : 0
      const parts = worldParts(xmin, xmax, world)
      await Promise.all(
        parts.map(async (part) => {
          const left = Math.round((part.offset / resolution) * pixelRatio)
          const right = Math.round(((part.offset + part.xmax - part.xmin) / resolution) * pixelRatio)
          if (right <= left) return
          const extent = new Extent(part.xmin, ymin, part.xmax, ymax, reference)
          const image = await this.loadImage(extent, right - left, canvas.height, signal)
          if (!image) return
          const isBitmap = image instanceof ImageBitmap
          // Show an image of the whole view without copying it, because copying takes long on phones.
          if (isBitmap && image.width === canvas.width && image.height === canvas.height) {
            result = image
            return
          }
          canvas.getContext('2d')!.drawImage(image, left, 0, right - left, canvas.height)
          if (isBitmap) image.close()
        }),
      )
      this.#loadCounter.end()
    } catch (error) {
      const isCurrent = !signal.aborted
      this.#loadCounter.end(isCurrent ? (error as Error) : undefined)
      if (isCurrent && error !== this.#reportedError) this.onError(error as Error)
    }
    return result
  }

  /** The image of one part of a view, within a single copy of the world; null if there is nothing to draw. */
  protected async loadImage(
    extent: Extent,
    width: number,
    height: number,
    signal: AbortSignal,
  ): Promise<LoadedImage | null> {
    const listeners: Handle[] = []
    const url = await new Promise<string | null>((resolve, reject) => {
      listeners.push(
        listen(signal, 'abort', () => reject(signal.reason)),
        // A subclass that can't provide the URL fires "error" instead of calling back.
        (this as unknown as Layer).on('error', ({ error }) => {
          this.#reportedError = error
          reject(error)
        }),
      )
      this.getImageUrl(extent, width, height, resolve)
    }).finally(() => handles(...listeners).remove())
    return url ? fetchImage(url, signal) : null
  }
}
