import type Geometry from './Geometry'
import type { Position } from './Geometry'
import type Multipoint from './Multipoint'
import Point from './Point'
import { findInteriorPoint } from './rings'

/** A point on a geometry that represents it, or null if the geometry is empty. */
export default function representativePoint(geometry: Geometry | null): Point | null {
  if (geometry instanceof Point) return Number.isFinite(geometry.x + geometry.y) ? geometry : null
  if (geometry?.type === 'multipoint') return (geometry as Multipoint).getPoint(0) ?? null
  const { paths = [], rings = [] } = (geometry ?? {}) as { paths?: Position[][]; rings?: Position[][] }
  const path = paths[0] ?? []
  const position = path[path.length >> 1] ?? findInteriorPoint(rings)
  return position
    ? new Point(position, geometry!.spatialReference)
    : (geometry?.getExtent()?.getCenter() ?? null)
}
