import ImageWrapper from 'ol/Image'
import type Projection from 'ol/proj/Projection'
import ImageSource from 'ol/source/Image'

export type LoadedImage = HTMLCanvasElement | HTMLImageElement | ImageBitmap
export type DrawView = (extent: number[], resolution: number, pixelRatio: number) => Promise<LoadedImage>

/**
 * Provides one image for each view. The last image stays on the map until the next one has loaded, even if the same
 * view is redrawn. An image that arrives after a later one was requested is never shown.
 */
export default class ViewImageSource extends ImageSource {
  #image: ImageWrapper | null = null
  #viewKey = ''

  /** Without a projection, images have the map's own. */
  constructor(
    private drawView: DrawView,
    projection?: Projection,
  ) {
    super({ ...(projection && { projection }) })
  }

  /** Requests a new image with the next frame. */
  expire(): void {
    this.#viewKey = ''
    // Reprojected images are cached until the source itself changes.
    if (this.getProjection()) this.changed()
  }

  protected override getImageInternal(
    extent: number[],
    resolution: number,
    pixelRatio: number,
  ): ImageWrapper | null {
    const viewKey = [...extent, resolution, pixelRatio].join()
    if (viewKey !== this.#viewKey) {
      this.#viewKey = viewKey
      this.#image = new ImageWrapper(extent as never, resolution, pixelRatio, this.drawView)
    }
    return this.#image
  }
}
