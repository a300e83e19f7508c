import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import { extentOf } from './bounds'
import type Extent from './Extent'
import Geometry, { type PolygonJSON, type Position } from './Geometry'
import Point from './Point'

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

  setPoint(ring: number, index: number, point: Point): this {
    this.rings[ring]![index] = [point.x, point.y]
    return this
  }

  insertPoint(ring: number, index: number, point: Point): this {
    this.rings[ring]!.splice(index, 0, [point.x, point.y])
    return this
  }

  removePoint(ring: number, index: number): Point | undefined {
    const [removed] = this.rings[ring]?.splice(index, 1) ?? []
    return removed && new Point(removed, this.spatialReference)
  }

  removeRing(index: number): Point[] {
    return (this.rings.splice(index, 1)[0] ?? []).map((p) => new Point(p, this.spatialReference))
  }

  isClockwise(ring: (Point | Position)[]): boolean {
    return signedArea(ring.map((p) => (Array.isArray(p) ? p : [p.x, p.y]))) < 0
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

/** Positive when the ring runs anticlockwise. */
export function signedArea(ring: Position[]): number {
  let sum = 0
  for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
    sum += (ring[j]![0]! - ring[i]![0]!) * (ring[j]![1]! + ring[i]![1]!)
  }
  return sum / 2
}
