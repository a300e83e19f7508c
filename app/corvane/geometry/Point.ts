import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
// biome-ignore lint/suspicious/noImportCycles: points and extents create each other, but only on request
import Extent from './Extent'
import Geometry, { type PointJSON, type Position } from './Geometry'
import { latitudeOf, longitudeOf } from './mercator'
import { worldWidth } from './worlds'

export default class Point extends Geometry {
  readonly type = 'point'
  readonly declaredClass = 'corvane.geometry.Point'
  x: number
  y: number
  z?: number
  m?: number

  /** Accepts two numbers, a pair, or JSON. */
  constructor(
    x: number | Position | PointJSON,
    y?: number | SpatialReference | SpatialReferenceJSON | null,
    spatialReference?: SpatialReference | SpatialReferenceJSON | number | null,
  ) {
    if (typeof x === 'number') {
      super(spatialReference)
      this.x = x
      this.y = y as number
    } else if (Array.isArray(x)) {
      super(y as SpatialReferenceJSON)
      this.x = x[0]!
      this.y = x[1]!
    } else {
      super(x.spatialReference)
      // An empty point is sent with null or "NaN" coordinates.
      this.x = x.x == null ? Number.NaN : Number(x.x)
      this.y = x.y == null ? Number.NaN : Number(x.y)
      if (x.z != null) this.z = x.z
      if (x.m != null) this.m = x.m
    }
  }

  offset(dx: number, dy: number): Point {
    return new Point(this.x + dx, this.y + dy, this.spatialReference)
  }

  update(x: number, y: number): this {
    this.x = x
    this.y = y
    return this
  }

  /** Moves the longitude of a geographic or web Mercator point into the normal range. */
  normalize(): Point {
    const world = worldWidth(this.spatialReference)
    if (!world || Math.abs(this.x) <= world / 2) return new Point(this.x, this.y, this.spatialReference)
    const x = ((((this.x + world / 2) % world) + world) % world) - world / 2
    return new Point(x, this.y, this.spatialReference)
  }

  /** In degrees, for geographic and web Mercator points. */
  getLongitude(): number {
    return this.spatialReference.isWebMercator() ? longitudeOf(this.x) : this.x
  }

  getLatitude(): number {
    return this.spatialReference.isWebMercator() ? latitudeOf(this.y) : this.y
  }

  getExtent(): Extent | null {
    return Number.isFinite(this.x) ? new Extent(this.x, this.y, this.x, this.y, this.spatialReference) : null
  }

  toJson(): PointJSON {
    const json: PointJSON = { x: this.x, y: this.y }
    if (this.z != null) json.z = this.z
    if (this.m != null) json.m = this.m
    json.spatialReference = this.spatialReference.toJson()
    return json
  }
}
