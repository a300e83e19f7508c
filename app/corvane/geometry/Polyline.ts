import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import { extentOf } from './bounds'
import type Extent from './Extent'
import Geometry, { type PolylineJSON, type Position } from './Geometry'
import Point from './Point'

export default class Polyline extends Geometry {
  readonly type = 'polyline'
  readonly declaredClass = 'corvane.geometry.Polyline'
  paths: Position[][]
  hasZ?: boolean
  hasM?: boolean

  constructor(value?: PolylineJSON | SpatialReference | SpatialReferenceJSON) {
    const json = value && 'paths' in value ? value : undefined
    super(json ? json.spatialReference : (value as SpatialReferenceJSON))
    this.paths = json?.paths ?? []
    if (json?.hasZ) this.hasZ = true
    if (json?.hasM) this.hasM = true
  }

  addPath(path: (Point | Position)[]): this {
    this.paths.push(path.map((p) => (Array.isArray(p) ? p : [p.x, p.y])))
    return this
  }

  getPoint(path: number, index: number): Point {
    return new Point(this.paths[path]![index]!, this.spatialReference)
  }

  setPoint(path: number, index: number, point: Point): this {
    this.paths[path]![index] = [point.x, point.y]
    return this
  }

  getExtent(): Extent | null {
    return extentOf(this.paths, this.spatialReference)
  }

  toJson(): PolylineJSON {
    return {
      ...(this.hasZ && { hasZ: true }),
      ...(this.hasM && { hasM: true }),
      paths: this.paths.map((path) => path.map((p) => [...p])),
      spatialReference: this.spatialReference.toJson(),
    }
  }
}
