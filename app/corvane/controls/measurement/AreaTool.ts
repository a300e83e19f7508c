import type Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import SimpleFillSymbol from '../../symbols/SimpleFillSymbol'
import DrawnTool from './DrawnTool'

/** Measures the area of a polygon through the clicked points. */
export default class AreaTool extends DrawnTool {
  protected readonly least = 3
  protected readonly pin = null

  /** Two points only make a line. */
  protected through(places: Point[]): Polyline | Polygon {
    const { spatialReference } = this.map
    return places.length < this.least
      ? new Polyline(spatialReference).addPath(places)
      : new Polygon(spatialReference).addRing([...places, places[0]!])
  }

  protected symbolOf(drawn: Polyline | Polygon) {
    const { fillSymbol, lineSymbol } = this.control
    return drawn instanceof Polygon ? fillSymbol : (fillSymbol.outline ?? lineSymbol)
  }

  protected lastPiece(): null {
    return null
  }

  /** Keeps the outline until the next measurement, without the fill, which would hide the map. */
  override destroy(): void {
    super.destroy()
    const { outline } = this.control.fillSymbol
    if (this._measureGraphic?.geometry instanceof Polygon)
      this._measureGraphic.setSymbol(new SimpleFillSymbol('none', outline))
  }
}
