/*
 * Holds two lists of geometries and the relation to test between them, and turns them into the
 * plain object of a request. Settings that are null or empty are left out, so the object has just
 * the parameters that were filled in. The constants are values for `relation`, and `relationParam`
 * is passed on beside it unchanged.
 */
import type Geometry from '../geometry/Geometry'
import { encodeGeometries, encodeReference } from './encoding'

/** Parameters for finding pairs of geometries, one from each list, that have a spatial relationship. */
export default class RelationParameters {
  static SPATIAL_REL_CROSS = 'corvaneGeometryRelationCross'
  static SPATIAL_REL_DISJOINT = 'corvaneGeometryRelationDisjoint'
  static SPATIAL_REL_IN = 'corvaneGeometryRelationIn'
  static SPATIAL_REL_INTERIORINTERSECTION = 'corvaneGeometryRelationInteriorIntersection'
  static SPATIAL_REL_INTERSECTION = 'corvaneGeometryRelationIntersection'
  static SPATIAL_REL_COINCIDENCE = 'corvaneGeometryRelationLineCoincidence'
  static SPATIAL_REL_LINETOUCH = 'corvaneGeometryRelationLineTouch'
  static SPATIAL_REL_OVERLAP = 'corvaneGeometryRelationOverlap'
  static SPATIAL_REL_POINTTOUCH = 'corvaneGeometryRelationPointTouch'
  static SPATIAL_REL_TOUCH = 'corvaneGeometryRelationTouch'
  static SPATIAL_REL_WITHIN = 'corvaneGeometryRelationWithin'
  static SPATIAL_REL_RELATION = 'corvaneGeometryRelationRelation'

  readonly declaredClass = 'corvane.tasks.RelationParameters'
  geometries1: Geometry[] | null = null
  geometries2: Geometry[] | null = null
  relation: string | null = null
  relationParam: string | null = null

  toJson(): Record<string, unknown> {
    const { geometries1, geometries2, relation, relationParam } = this
    const json: Record<string, unknown> = {}
    // An empty list counts as no list, which also guarantees that the first element read below
    // exists.
    if (geometries1?.length) {
      json['geometries1'] = encodeGeometries(geometries1)
      // One reference stands for the whole request and comes from the first geometry, so the
      // others should share it. Without `geometries1`, no `sr` is sent.
      json['sr'] = encodeReference(geometries1[0]!.spatialReference)
    }
    if (geometries2?.length) json['geometries2'] = encodeGeometries(geometries2)
    if (relation) json['relation'] = relation
    if (relationParam) json['relationParam'] = relationParam
    return json
  }
}
