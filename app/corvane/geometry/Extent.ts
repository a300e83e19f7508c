/*
 * An extent is a rectangle given by its lowest and highest x and y in one spatial reference.
 * Calculations return new extents and leave this one as it is, while `update` changes it in place.
 * Nothing here converts coordinates, so points and extents that are combined or compared must
 * already use the same spatial reference.
 */
import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import Geometry, { type ExtentJSON } from './Geometry'
// biome-ignore lint/suspicious/noImportCycles: points and extents create each other, but only on request
import Point from './Point'
import { worldIndexOf, worldWidth } from './worlds'

export default class Extent extends Geometry {
  readonly type = 'extent'
  readonly declaredClass = 'corvane.geometry.Extent'
  xmin: number
  ymin: number
  xmax: number
  ymax: number

  /**
   * With JSON, the other arguments are ignored. Numeric strings are converted, and a missing bound
   * becomes NaN. The bounds aren't sorted, so a reversed pair gives a negative width or height.
   */
  constructor(
    xmin: number | ExtentJSON,
    ymin?: number,
    xmax?: number,
    ymax?: number,
    spatialReference?: SpatialReference | SpatialReferenceJSON | number | null,
  ) {
    const json = typeof xmin === 'object' ? xmin : undefined
    super(json ? json.spatialReference : spatialReference)
    this.xmin = Number(json ? json.xmin : xmin)
    this.ymin = Number(json ? json.ymin : ymin)
    this.xmax = Number(json ? json.xmax : xmax)
    this.ymax = Number(json ? json.ymax : ymax)
  }

  getWidth(): number {
    return this.xmax - this.xmin
  }

  getHeight(): number {
    return this.ymax - this.ymin
  }

  getCenter(): Point {
    return new Point((this.xmin + this.xmax) / 2, (this.ymin + this.ymax) / 2, this.spatialReference)
  }

  centerAt(point: Point): Extent {
    const center = this.getCenter()
    return this.offset(point.x - center.x, point.y - center.y)
  }

  offset(dx: number, dy: number): Extent {
    return new Extent(this.xmin + dx, this.ymin + dy, this.xmax + dx, this.ymax + dy, this.spatialReference)
  }

  /** An extent with the same center, and `factor` times the width and height. */
  expand(factor: number): Extent {
    // Each side moves by half of the growth. With a factor of 2, a range from 0 to 10 gets 5 more
    // on both sides and becomes -5 to 15. A factor below 1 shrinks the extent.
    const dx = (this.getWidth() * (factor - 1)) / 2
    const dy = (this.getHeight() * (factor - 1)) / 2
    return new Extent(this.xmin - dx, this.ymin - dy, this.xmax + dx, this.ymax + dy, this.spatialReference)
  }

  union(other: Extent): Extent {
    return new Extent(
      Math.min(this.xmin, other.xmin),
      Math.min(this.ymin, other.ymin),
      Math.max(this.xmax, other.xmax),
      Math.max(this.ymax, other.ymax),
      this.spatialReference,
    )
  }

  /**
   * A point is treated as an extent without size. Edges belong to the extent, and NaN coordinates
   * are never inside.
   */
  contains(other: Point | Extent): boolean {
    const [xmin, ymin, xmax, ymax] =
      other.type === 'point'
        ? [other.x, other.y, other.x, other.y]
        : [other.xmin, other.ymin, other.xmax, other.ymax]
    return xmin >= this.xmin && xmax <= this.xmax && ymin >= this.ymin && ymax <= this.ymax
  }

  /**
   * Extents that only share an edge or corner meet too, so their intersection can have no width or
   * height.
   */
  intersects(other: Extent): boolean {
    return (
      other.xmin <= this.xmax && other.xmax >= this.xmin && other.ymin <= this.ymax && other.ymax >= this.ymin
    )
  }

  /** The part that both extents cover, or null if they don't meet. */
  intersection(other: Extent): Extent | null {
    if (!this.intersects(other)) return null
    return new Extent(
      Math.max(this.xmin, other.xmin),
      Math.max(this.ymin, other.ymin),
      Math.min(this.xmax, other.xmax),
      Math.min(this.ymax, other.ymax),
      this.spatialReference,
    )
  }

  /**
   * Pass all four bounds, since a missing one would overwrite the old value with undefined.
   * Without a spatial reference, the current one stays.
   */
  update(xmin: number, ymin: number, xmax: number, ymax: number, spatialReference?: SpatialReference): this {
    Object.assign(this, { xmin, ymin, xmax, ymax })
    return spatialReference ? this.setSpatialReference(spatialReference) : this
  }

  /** Splits the extent at the date line, and moves the parts into the normal range of coordinates. */
  normalize(): Extent[] {
    const width = worldWidth(this.spatialReference)
    if (!width) return [this.getExtent()]
    const [west, east] = [-width / 2, width / 2]
    // From a full world on, the parts would overlap, so the result is the normal range once.
    if (this.getWidth() >= width) return [this.withXRange(west, east)]
    // Moving by whole worlds brings the west edge into the normal range. Only the east edge can
    // then be outside, by less than one world, so two parts are enough. With a width of 360, 170
    // to 190 becomes 170 to 180 and -180 to -170.
    const shift = worldIndexOf(this.xmin, width) * width
    const moved = this.offset(-shift, 0)
    if (moved.xmax <= east) return [moved]
    return [moved.withXRange(moved.xmin, east), moved.withXRange(west, moved.xmax - width)]
  }

  private withXRange(xmin: number, xmax: number): Extent {
    return new Extent(xmin, this.ymin, xmax, this.ymax, this.spatialReference)
  }

  getExtent(): Extent {
    return new Extent(this.xmin, this.ymin, this.xmax, this.ymax, this.spatialReference)
  }

  toJson(): ExtentJSON {
    const { xmin, ymin, xmax, ymax } = this
    return { xmin, ymin, xmax, ymax, spatialReference: this.spatialReference.toJson() }
  }
}
