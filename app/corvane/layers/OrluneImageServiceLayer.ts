import ImageServiceLayerMixin, { type ImageServiceOptions } from './ImageServiceLayerMixin'
import type ImageServiceParameters from './ImageServiceParameters'
import type MapImage from './MapImage'

export type { ImageServiceJSON } from './imageService/description'

interface Options extends ImageServiceOptions {
  useMapImage?: boolean
}

/** An image service that draws the view as a single image. */
export default class OrluneImageServiceLayer extends ImageServiceLayerMixin {
  readonly declaredClass: string = 'corvane.layers.OrluneImageServiceLayer'

  constructor(url: string, options: Options = {}) {
    super(url, options)
    this.useMapImage = options.useMapImage ?? false
    this.loadDescription(options)
  }

  /** Redraws the view. Bypasses the browser's cache, unless `allowCache` is set. */
  override refresh(allowCache = false): void {
    if (!allowCache && !this.disableClientCaching) {
      this.disableClientCaching = true
      this.once('update-end', () => {
        this.disableClientCaching = false
      })
    }
    super.refresh()
  }

  /** Requests a separate image, for a page or a file. */
  exportMapImage(
    parameters: ImageServiceParameters | null = null,
    callback?: (image: MapImage) => void,
  ): Promise<MapImage> {
    const content = this._cleanupRequestParams({
      size: '400,400',
      ...this._params,
      ...parameters?.toJson(true),
      f: 'json',
    })
    delete content['_ts']
    return this.requestMapImage(this.exportUrl, content, callback)
  }
}
