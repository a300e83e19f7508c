import ImageWrapper from 'ol/Image'
import type Projection from 'ol/proj/Projection'
import ImageSource from 'ol/source/Image'

export type Picture = HTMLCanvasElement | HTMLImageElement | ImageBitmap
export type DrawView = (extent: number[], resolution: number, pixelRatio: number) => Promise<Picture>

/**
 * One picture for each view. The last one stays on the map until the next has come, also when the same view
 * is drawn anew, and a picture that comes after a later one was asked for is never shown.
 */
export default class PictureSource extends ImageSource {
  #picture: ImageWrapper | null = null
  #view = ''

  /** Without a projection the pictures are made in the map's own. */
  constructor(
    private drawView: DrawView,
    projection?: Projection,
  ) {
    super({ ...(projection && { projection }) })
  }

  /** The next frame asks for a new picture. */
  expire(): void {
    this.#view = ''
    // A bent picture is kept until the source itself has changed.
    if (this.getProjection()) this.changed()
  }

  protected override getImageInternal(
    extent: number[],
    resolution: number,
    pixelRatio: number,
  ): ImageWrapper | null {
    const view = [...extent, resolution, pixelRatio].join()
    if (view !== this.#view) {
      this.#view = view
      this.#picture = new ImageWrapper(extent as never, resolution, pixelRatio, this.drawView)
    }
    return this.#picture
  }
}
