import type Geometry from '../../geometry/Geometry'
import geometryEngine from '../../geometry/geometryEngine'
import { project } from '../../geometry/projection'
import Query from '../../tasks/query'

const methods = {
  [Query.SPATIAL_REL_INTERSECTS]: 'intersects',
  [Query.SPATIAL_REL_CONTAINS]: 'contains',
  [Query.SPATIAL_REL_WITHIN]: 'within',
  [Query.SPATIAL_REL_CROSSES]: 'crosses',
  [Query.SPATIAL_REL_TOUCHES]: 'touches',
  [Query.SPATIAL_REL_OVERLAPS]: 'overlaps',
} as const

/**
 * Returns a function that tests whether a feature has the spatial relationship to a geometry that a query specifies.
 */
export default function createSpatialTest(
  relationship: string = Query.SPATIAL_REL_INTERSECTS,
  geometry: Geometry,
): (feature: Geometry) => boolean {
  const method = methods[relationship as keyof typeof methods]
  let shape = geometry
  let box = geometry.getExtent()
  return (feature) => {
    // All features of a layer have the same coordinate system, so this happens only once.
    if (!shape.spatialReference.equals(feature.spatialReference)) {
      shape = project(geometry, feature.spatialReference)
      box = shape.getExtent()
    }
    const extent = feature.getExtent()
    if (!box || !extent?.intersects(box)) return false
    // For most features, comparing bounding boxes is enough.
    if (!method || (method === 'intersects' && shape.type === 'extent' && box.contains(extent))) return true
    return geometryEngine[method](shape, feature)
  }
}
