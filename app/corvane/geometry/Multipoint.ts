/*
 * A multipoint keeps its points as plain coordinate arrays that share one spatial reference, and
 * creates `Point` objects only on request.
 */
import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import { extentOf } from './bounds'
import type Extent from './Extent'
import Geometry, { type MultipointJSON, type Position } from './Geometry'
import Point from './Point'

export default class Multipoint extends Geometry {
  readonly type = 'multipoint'
  readonly declaredClass = 'corvane.geometry.Multipoint'
  points: Position[]

  constructor(value?: MultipointJSON | SpatialReference | SpatialReferenceJSON) {
    const json = value && 'points' in value ? value : undefined
    super(json ? json.spatialReference : (value as SpatialReferenceJSON))
    // The array from the JSON is used without a copy, so `addPoint` changes the caller's array
    // too.
    this.points = json?.points ?? []
  }

  /**
   * Only x and y of a `Point` are kept, and they aren't converted to this spatial reference.
   */
  addPoint(point: Point | Position): this {
    this.points.push(Array.isArray(point) ? point : [point.x, point.y])
    return this
  }

  /**
   * The index must exist, or the `Point` constructor throws.
   */
  getPoint(index: number): Point {
    return new Point(this.points[index]!, this.spatialReference)
  }

  getExtent(): Extent | null {
    return extentOf([this.points], this.spatialReference)
  }

  toJson(): MultipointJSON {
    return { points: this.points.map((p) => [...p]), spatialReference: this.spatialReference.toJson() }
  }
}
