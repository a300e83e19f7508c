import OLMap from 'ol/Map'

export default class EngineMap extends OLMap {
  /** Draws as finely as the screen shows it now: people enlarge the page, or take it to another screen. */
  override render(): void {
    this.setPixelRatio(window.devicePixelRatio || 1)
    super.render()
  }

  /** Draws at once, and asks for the tiles that this wants without waiting for the browser's next turn. */
  drawNow(): void {
    this.renderSync()
    this.handlePostRender()
  }
}
