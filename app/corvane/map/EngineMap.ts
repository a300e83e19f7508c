import OLMap from 'ol/Map'
import { listen } from 'toolkit/Handle'

export default class EngineMap extends OLMap {
  #screen = this.#followScreen()

  protected override disposeInternal(): void {
    this.#screen.remove()
    super.disposeInternal()
  }

  /** Renders at once, and requests missing tiles right away instead of in a later task. */
  drawNow(): void {
    this.renderSync()
    this.handlePostRender()
  }

  /** Keeps the resolution of the drawing up to date when the user zooms the page or moves it to another screen. */
  #followScreen() {
    this.setPixelRatio(devicePixelRatio)
    const same = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
    return listen(same, 'change', () => (this.#screen = this.#followScreen()), { once: true })
  }
}
