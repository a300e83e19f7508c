import type Point from '../../geometry/Point'
import Polyline from '../../geometry/Polyline'
import DrawnTool from './DrawnTool'
import { sizeOf } from './ground'
import { convert } from './units'

/** Measures the length of a line through the clicked points. */
export default class DistanceTool extends DrawnTool {
  protected readonly least = 2

  protected get pin() {
    return this.control.pointSymbol
  }

  protected through(places: Point[]): Polyline {
    return new Polyline(this.map.spatialReference).addPath(places)
  }

  protected symbolOf() {
    return this.control.lineSymbol
  }

  protected lastPiece(places: Point[]): number {
    return convert(sizeOf(this.through(places.slice(-2))), 'distance', this.control.currentDistanceUnit)
  }
}
