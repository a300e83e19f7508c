import type Geometry from '../../geometry/Geometry'
import Multipoint from '../../geometry/Multipoint'
import type Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import type SpatialReference from '../../SpatialReference'
import type { DrawType } from './types'

/** Creates the geometry for a type from its vertices. */
export default function createGeometry(
  type: DrawType,
  points: Point[],
  reference: SpatialReference,
): Geometry {
  const line = new Polyline(reference).addPath(points)
  if (type === 'multipoint') return new Multipoint({ points: line.paths[0]!, spatialReference: reference })
  if (type === 'polygon' || type === 'freehandpolygon') return new Polygon(reference).addRing(points)
  return type === 'extent' ? line.getExtent()! : line
}
