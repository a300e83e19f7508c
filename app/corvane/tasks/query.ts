import Geometry from '../geometry/Geometry'
import { getJsonType } from '../geometry/jsonUtils'
import { toPlainJson } from '../io/parameters'
import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import type TimeExtent from '../TimeExtent'
import { encodeReference, encodeTime } from './encoding'
import type StatisticDefinition from './StatisticDefinition'

/** A query of a layer: the conditions, and what to return. */
export default class Query {
  static SPATIAL_REL_INTERSECTS = 'corvaneSpatialRelIntersects'
  static SPATIAL_REL_CONTAINS = 'corvaneSpatialRelContains'
  static SPATIAL_REL_CROSSES = 'corvaneSpatialRelCrosses'
  static SPATIAL_REL_ENVELOPEINTERSECTS = 'corvaneSpatialRelEnvelopeIntersects'
  static SPATIAL_REL_INDEXINTERSECTS = 'corvaneSpatialRelIndexIntersects'
  static SPATIAL_REL_OVERLAPS = 'corvaneSpatialRelOverlaps'
  static SPATIAL_REL_TOUCHES = 'corvaneSpatialRelTouches'
  static SPATIAL_REL_WITHIN = 'corvaneSpatialRelWithin'
  static SPATIAL_REL_RELATION = 'corvaneSpatialRelRelation'

  readonly declaredClass: string = 'corvane.tasks.Query'
  where: string | null = null
  /** Text to search for in all text fields. */
  text: string | null = null
  objectIds: (number | string)[] | null = null
  geometry: Geometry | null = null
  spatialRelationship: string = Query.SPATIAL_REL_INTERSECTS
  relationParam: string | null = null
  /** Also finds features within `distance` of the geometry, in `units`. */
  distance: number | null = null
  units: string | null = null
  timeExtent: TimeExtent | null = null
  outFields: string[] | null = null
  /** If null, a query task omits geometries, and a feature layer decides by itself. */
  returnGeometry: boolean | null = null
  outSpatialReference: SpatialReference | SpatialReferenceJSON | null = null
  maxAllowableOffset: number | null = null
  geometryPrecision: number | null = null
  orderByFields: string[] | null = null
  /** The first record of a page, counted from 0, and the size of the page. */
  start: number | null = null
  num: number | null = null
  returnDistinctValues: boolean | null = null
  outStatistics: (StatisticDefinition | ReturnType<StatisticDefinition['toJson']>)[] | null = null
  groupByFieldsForStatistics: string[] | null = null
  having: string | null = null
  gdbVersion: string | null = null
  /** Returns each feature's stamp. It changes with every edit, so that the service can detect conflicting edits. */
  returnStamps: boolean | null = null

  constructor(values?: Partial<Query>) {
    if (values) Object.assign(this, values)
  }

  /** The request's parameters. `geometry` replaces the query's own. */
  toJson(geometry: Geometry | null = this.geometry): Record<string, unknown> {
    const { objectIds, outFields, outSpatialReference, outStatistics, timeExtent } = this
    const json: Record<string, unknown> = {
      text: this.text || undefined,
      objectIds: objectIds?.join(','),
      distance: this.distance,
      units: this.units,
      relationParam: this.relationParam,
      outFields: outFields?.join(','),
      returnGeometry: this.returnGeometry ?? false,
      outSR: outSpatialReference && encodeReference(outSpatialReference),
      maxAllowableOffset: this.maxAllowableOffset,
      geometryPrecision: this.geometryPrecision,
      orderByFields: this.orderByFields?.join(',') || undefined,
      resultOffset: this.start,
      resultRecordCount: this.num,
      returnDistinctValues: this.returnDistinctValues || undefined,
      outStatistics: outStatistics?.length ? JSON.stringify(toPlainJson(outStatistics)) : undefined,
      groupByFieldsForStatistics: this.groupByFieldsForStatistics?.join(',') || undefined,
      having: this.having || undefined,
      time: timeExtent && encodeTime(timeExtent),
      gdbVersion: this.gdbVersion,
      returnStamps: this.returnStamps || undefined,
    }
    if (geometry instanceof Geometry) {
      json['geometry'] = JSON.stringify(geometry.toJson())
      json['geometryType'] = getJsonType(geometry)
      json['inSR'] = encodeReference(geometry.spatialReference)
      json['spatialRel'] = this.spatialRelationship
    }
    // Services require a condition, so use one that all records meet if there is none.
    json['where'] = this.where || (geometry || objectIds?.length || this.text ? undefined : '1=1')
    return Object.fromEntries(Object.entries(json).filter(([, value]) => value != null))
  }
}
