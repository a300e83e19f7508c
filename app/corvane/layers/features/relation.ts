import type Extent from '../../geometry/Extent'
import type Geometry from '../../geometry/Geometry'
import geometryEngine from '../../geometry/geometryEngine'
import { project } from '../../geometry/webMercatorUtils'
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
  const box = given.getExtent()
  if (!box) return () => false
  const test = tests[name as keyof typeof tests]
  return (feature) => {
    const placed = project(feature, given.spatialReference)
    const extent = placed?.getExtent()
    if (!placed || !extent?.intersects(box)) return false
    // Boxes that lie apart, or inside, answer most questions.
    if (!test || (test === 'intersects' && given.type === 'extent' && (given as Extent).contains(extent)))
      return true
    return geometryEngine[test](given, placed)
  }
}
