import OLMap from 'ol/Map'
import { listen } from 'toolkit/Handle'

export default class EngineMap extends OLMap {
  #pixelRatioListener = this.#watchPixelRatio()

  protected override disposeInternal(): void {
    this.#pixelRatioListener.remove()
    super.disposeInternal()
  }

  /** Renders at once, and requests missing tiles right away instead of in a later task. */
  drawNow(): void {
    this.renderSync()
    this.handlePostRender()
  }

  /** Keeps the resolution of the drawing up to date when the user zooms the page or moves it to another screen. */
  #watchPixelRatio() {
    this.setPixelRatio(devicePixelRatio)
    const mediaQuery = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
    return listen(mediaQuery, 'change', () => (this.#pixelRatioListener = this.#watchPixelRatio()), {
      once: true,
    })
  }
}
