import type Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import SimpleFillSymbol from '../../symbols/SimpleFillSymbol'
import DrawnTool from './DrawnTool'

/** Measures the area of a polygon through the clicked points. */
export default class AreaTool extends DrawnTool {
  protected readonly minPoints = 3
  protected readonly pinSymbol = null

  /** Two points only make a line. */
  protected createGeometry(points: Point[]): Polyline | Polygon {
    const { spatialReference } = this.map
    return points.length < this.minPoints
      ? new Polyline(spatialReference).addPath(points)
      : new Polygon(spatialReference).addRing([...points, points[0]!])
  }

  protected getSymbol(geometry: Polyline | Polygon) {
    const { fillSymbol, lineSymbol } = this.control
    return geometry instanceof Polygon ? fillSymbol : (fillSymbol.outline ?? lineSymbol)
  }

  protected getLastSegmentLength(): null {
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
