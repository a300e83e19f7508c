import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import { encodeReference } from './encoding'

/** A query for the records that are related to others. */
export default class RelationshipQuery {
  readonly declaredClass = 'corvane.tasks.RelationshipQuery'
  /** The records whose related records are requested. */
  objectIds: (number | string)[] | null = null
  relationshipId: number | null = null
  outFields: string[] | null = null
  /** A condition that the related records have to meet; `where` is another name for it. */
  definitionExpression = ''
  where: string | null = null
  returnGeometry = false
  outSpatialReference: SpatialReference | SpatialReferenceJSON | null = null
  maxAllowableOffset: number | null = null
  geometryPrecision: number | null = null
  orderByFields: string[] | null = null
  /** The first record of a page, counted from 0, and the size of the page. */
  start: number | null = null
  num: number | null = null
  gdbVersion: string | null = null

  toJson(): Record<string, unknown> {
    const { objectIds, outFields, outSpatialReference } = this
    const json = {
      objectIds: objectIds?.join(','),
      relationshipId: this.relationshipId,
      outFields: outFields?.join(','),
      definitionExpression: this.definitionExpression || this.where || undefined,
      returnGeometry: this.returnGeometry,
      outSR: outSpatialReference && encodeReference(outSpatialReference),
      maxAllowableOffset: this.maxAllowableOffset,
      geometryPrecision: this.geometryPrecision,
      orderByFields: this.orderByFields?.join(',') || undefined,
      resultOffset: this.start,
      resultRecordCount: this.num,
      gdbVersion: this.gdbVersion,
    }
    return Object.fromEntries(Object.entries(json).filter(([, value]) => value != null))
  }
}
