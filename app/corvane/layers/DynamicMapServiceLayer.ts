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
import LoadCount from './LoadCount'
import Layer, { type LayerEvents, type LayerOptions, ownClassName } from './layer'
import MapImage, { type MapImageJSON } from './MapImage'
import PictureSource, { type Picture } from './PictureSource'
import { fetchPicture, noPicture } from './pictures'

/**
 * Base of all layers that a server draws as a single image of the view. A subclass calls `finishLoad`, and provides the
 * URL of each image.
 */
export default abstract class DynamicMapServiceLayer<
  Events extends LayerEvents = LayerEvents,
> extends Layer<Events> {
  override readonly engineLayer: ImageLayer<PictureSource>
  /** Device pixels per CSS pixel that images are requested for. */
  protected pixelRatio = 1
  /** The canvas of the last view. */
  protected canvas: HTMLCanvasElement | null = null
  #source: PictureSource | null = null
  #running: AbortController | null = null
  #loads = new LoadCount(
    () => this.onUpdateStart(),
    (error) => {
      this._drew(error)
      this.onUpdateEnd(error)
    },
  )
  /** An error that a subclass has already reported. */
  #told: Error | null = null

  constructor(url: string | null, options: LayerOptions = {}) {
    super(url, options)
    this.engineLayer = new ImageLayer({ className: ownClassName(options.className) })
  }

  /** Passes the URL of a view's image to `callback`, or null if there is nothing to draw. */
  abstract getImageUrl(
    extent: Extent,
    width: number,
    height: number,
    callback: (address: string | null) => void,
  ): void

  /** Has the server redraw the view. The old image stays until the new one has loaded. */
  override refresh(): void {
    this.drawAgain()
  }

  protected override drawAgain(): void {
    this.#source?.expire()
    this.engineLayer.changed()
  }

  /** The coordinate system of the images. The browser reprojects them if the map has another one. */
  protected pictureReference(map: CorvaneMap): SpatialReference {
    return map.spatialReference
  }

  /** Requests images in the coordinate system that suits the map best now. */
  protected startPictures(map: CorvaneMap): void {
    const reference = this.pictureReference(map)
    this.#source = new PictureSource(
      (...view) => this.#draw(reference, ...view),
      reference.equals(map.spatialReference) ? undefined : engineProjection(reference),
    )
    this.engineLayer.setSource(this.#source)
  }

  override _setMap(map: CorvaneMap): void {
    this.startPictures(map)
    super._setMap(map)
  }

  override _unsetMap(map: CorvaneMap): void {
    super._unsetMap(map)
    this.#running?.abort()
    this.engineLayer.setSource(null)
    this.#source = null
    this.canvas = null
  }

  /** Requests an image in JSON form, with its URL or its data. */
  protected async requestMapImage(
    address: string,
    content: Record<string, unknown>,
    callback?: (image: MapImage) => void,
  ): Promise<MapImage> {
    const { query: addressQuery } = urlToObject(this.url ?? '')
    const answer = await request<MapImageJSON | null>({ url: address, content, addressQuery })
    const image = new MapImage(answer ?? {})
    if (!image.href) throw new ServiceError(noPicture)
    callback?.(image)
    return image
  }

  async #draw(
    reference: SpatialReference,
    view: number[],
    resolution: number,
    pixelRatio: number,
  ): Promise<Picture> {
    const [xmin, ymin, xmax, ymax] = view as [number, number, number, number]
    const canvas = document.createElement('canvas')
    canvas.width = Math.round(((xmax - xmin) / resolution) * pixelRatio)
    canvas.height = Math.round(((ymax - ymin) / resolution) * pixelRatio)
    const map = this._map
    if (!map || !canvas.width || !canvas.height) return canvas
    this.pixelRatio = pixelRatio
    this.canvas = canvas
    // Cancel the request for the previous view.
    this.#running?.abort()
    const { signal } = (this.#running = new AbortController())
    this.#loads.begin()
    let shown: Picture = canvas
    try {
      const world = map.wrapAround180 ? worldWidth(reference) : 0
      const parts = worldParts(xmin, xmax, world)
      await Promise.all(
        parts.map(async (part) => {
          const left = Math.round((part.offset / resolution) * pixelRatio)
          const right = Math.round(((part.offset + part.xmax - part.xmin) / resolution) * pixelRatio)
          if (right <= left) return
          const extent = new Extent(part.xmin, ymin, part.xmax, ymax, reference)
          const picture = await this.pictureOf(extent, right - left, canvas.height, signal)
          if (!picture) return
          const isBitmap = picture instanceof ImageBitmap
          // Show an image of the whole view without copying it, because copying takes long on phones.
          if (isBitmap && picture.width === canvas.width && picture.height === canvas.height) {
            shown = picture
            return
          }
          canvas.getContext('2d')!.drawImage(picture, left, 0, right - left, canvas.height)
          if (isBitmap) picture.close()
        }),
      )
      this.#loads.end()
    } catch (error) {
      const wanted = !signal.aborted
      this.#loads.end(wanted ? (error as Error) : undefined)
      if (wanted && error !== this.#told) this.onError(error as Error)
    }
    return shown
  }

  /** The image of one part of a view, within a single copy of the world; null if there is nothing to draw. */
  protected async pictureOf(
    extent: Extent,
    width: number,
    height: number,
    signal: AbortSignal,
  ): Promise<Picture | null> {
    const told: Handle[] = []
    const address = await new Promise<string | null>((resolve, reject) => {
      told.push(
        listen(signal, 'abort', () => reject(signal.reason)),
        // A subclass that can't provide the URL fires "error" instead of calling back.
        (this as unknown as Layer).on('error', ({ error }) => {
          this.#told = error
          reject(error)
        }),
      )
      this.getImageUrl(extent, width, height, resolve)
    }).finally(() => handles(...told).remove())
    return address ? fetchPicture(address, signal) : null
  }
}
