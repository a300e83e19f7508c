/*
 * Supplies what `DrawnTool` needs for distances: a polyline in the map's spatial reference, pins
 * at the clicked points, and a result from two points on.
 */
import type Point from '../../geometry/Point'
import Polyline from '../../geometry/Polyline'
import DrawnTool from './DrawnTool'
import { measureSize } from './ground'
import { convert } from './units'

/** Measures the length of a line through the clicked points. */
export default class DistanceTool extends DrawnTool {
  protected readonly minPoints = 2

  protected get pinSymbol() {
    return this.control.pointSymbol
  }

  protected createGeometry(points: Point[]): Polyline {
    return new Polyline(this.map.spatialReference).addPath(points)
  }

  protected getSymbol() {
    return this.control.lineSymbol
  }

  /**
   * Measures only the last two points. `DrawnTool` calls this once `minPoints` is reached, so both
   * exist.
   */
  protected getLastSegmentLength(points: Point[]): number {
    return convert(
      measureSize(this.createGeometry(points.slice(-2))),
      'distance',
      this.control.currentDistanceUnit,
    )
  }
}
