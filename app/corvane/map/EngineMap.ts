import OLMap from 'ol/Map'

export default class EngineMap extends OLMap {
  /** Draws at once, and asks for the tiles that this wants without waiting for the browser's next turn. */
  drawNow(): void {
    this.renderSync()
    this.handlePostRender()
  }
}
