import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import { extentOf } from './bounds'
import type Extent from './Extent'
import Geometry, { type PolygonJSON, type Position } from './Geometry'
import Point from './Point'
import { centroidOf, isInside, signedArea } from './rings'
import ScreenPoint from './ScreenPoint'

/** Outer rings run clockwise, holes the other way. */
export default class Polygon extends Geometry {
  readonly type = 'polygon'
  readonly declaredClass = 'corvane.geometry.Polygon'
  rings: Position[][]

  constructor(value?: PolygonJSON | SpatialReference | SpatialReferenceJSON) {
    const json = value && 'rings' in value ? value : undefined
    super(json ? json.spatialReference : (value as SpatialReferenceJSON))
    this.rings = json?.rings ?? []
  }

  addRing(ring: (Point | Position)[]): this {
    this.rings.push(ring.map((p) => (Array.isArray(p) ? p : [p.x, p.y])))
    return this
  }

  getPoint(ring: number, index: number): Point {
    return new Point(this.rings[ring]![index]!, this.spatialReference)
  }

  isClockwise(ring: (Point | Position)[]): boolean {
    return signedArea(ring.map((p) => (Array.isArray(p) ? p : [p.x, p.y]))) < 0
  }

  contains(point: Point): boolean {
    return isInside([point.x, point.y], this.rings)
  }

  /** The centroid, which may be outside a concave polygon. Null if the polygon has no corners. */
  getCentroid(): Point | null {
    const centroid = centroidOf(this.rings)
    return centroid && new Point(centroid, this.spatialReference)
  }

  getExtent(): Extent | null {
    return extentOf(this.rings, this.spatialReference)
  }

  toJson(): PolygonJSON {
    return {
      rings: this.rings.map((ring) => ring.map((p) => [...p])),
      spatialReference: this.spatialReference.toJson(),
    }
  }

  /** A circle with a radius of `r` pixels. */
  static createCircle({ r, ...shape }: RoundShape & { r: number }): Polygon {
    return Polygon.createEllipse({ ...shape, longAxis: r, shortAxis: r })
  }

  /** An ellipse. `longAxis` and `shortAxis` are half its width and half its height in pixels. */
  static createEllipse({
    center,
    longAxis,
    shortAxis,
    numberOfPoints = 60,
    map,
  }: RoundShape & { longAxis: number; shortAxis: number }): Polygon {
    const ring = Array.from({ length: numberOfPoints }, (_, index) => {
      // Clockwise on the map, where y grows upward, is clockwise on the screen too.
      const angle = (index / numberOfPoints) * 2 * Math.PI
      const { x, y } = map.toMap(
        new ScreenPoint(
          center.x + Math.abs(longAxis) * Math.cos(angle),
          center.y + Math.abs(shortAxis) * Math.sin(angle),
        ),
      )
      return [x, y]
    })
    ring.push([...ring[0]!])
    return new Polygon({ rings: [ring], spatialReference: map.spatialReference.toJson() })
  }

  static fromExtent({ xmin, ymin, xmax, ymax, spatialReference }: Extent): Polygon {
    const ring = [
      [xmin, ymin],
      [xmin, ymax],
      [xmax, ymax],
      [xmax, ymin],
      [xmin, ymin],
    ]
    return new Polygon({ rings: [ring], spatialReference: spatialReference.toJson() })
  }
}

/** A round shape on the screen, approximated by `numberOfPoints` corners. */
interface RoundShape {
  center: ScreenPoint
  numberOfPoints?: number
  map: { toMap(point: ScreenPoint): Point; spatialReference: SpatialReference }
}

export { signedArea }
