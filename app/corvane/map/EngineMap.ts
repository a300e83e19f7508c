import OLMap from 'ol/Map'
import { listen } from 'toolkit/Handle'

export default class EngineMap extends OLMap {
  #screen = this.#followScreen()

  protected override disposeInternal(): void {
    this.#screen.remove()
    super.disposeInternal()
  }

  /** Draws at once, and asks for the tiles that this wants without waiting for the browser's next turn. */
  drawNow(): void {
    this.renderSync()
    this.handlePostRender()
  }

  /** Draws as finely as the screen shows it: people enlarge the page, or take it to another screen. */
  #followScreen() {
    this.setPixelRatio(devicePixelRatio)
    const same = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
    return listen(same, 'change', () => (this.#screen = this.#followScreen()), { once: true })
  }
}
