import type Geometry from '../../geometry/Geometry'
import geometryEngine from '../../geometry/geometryEngine'
import { project } from '../../geometry/projection'
import Query from '../../tasks/query'

const tests = {
  [Query.SPATIAL_REL_INTERSECTS]: 'intersects',
  [Query.SPATIAL_REL_CONTAINS]: 'contains',
  [Query.SPATIAL_REL_WITHIN]: 'within',
  [Query.SPATIAL_REL_CROSSES]: 'crosses',
  [Query.SPATIAL_REL_TOUCHES]: 'touches',
  [Query.SPATIAL_REL_OVERLAPS]: 'overlaps',
} as const

/** Tells whether features stand to a geometry as a query wants it. */
export default function relation(
  name: string = Query.SPATIAL_REL_INTERSECTS,
  given: Geometry,
): (feature: Geometry) => boolean {
  const test = tests[name as keyof typeof tests]
  let shape = given
  let box = given.getExtent()
  return (feature) => {
    // The features of a layer share their system.
    if (!shape.spatialReference.equals(feature.spatialReference)) {
      shape = project(given, feature.spatialReference)
      box = shape.getExtent()
    }
    const extent = feature.getExtent()
    if (!box || !extent?.intersects(box)) return false
    // Boxes that lie apart, or inside, answer most questions.
    if (!test || (test === 'intersects' && shape.type === 'extent' && box.contains(extent))) return true
    return geometryEngine[test](shape, feature)
  }
}
