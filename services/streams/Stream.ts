import type { Field, GeometryTypeName } from '../database/Table'

export interface Observation {
  /** In degrees. */
  geometry: { x: number; y: number; spatialReference: { wkid: 4326 } }
  attributes: Record<string, string | number | null>
}

/** What a stream service tells of. */
export default interface Stream {
  geometryType: GeometryTypeName
  displayField: string
  /** The field that tells which observations are of the same thing. */
  trackIdField: string
  startTimeField: string
  fields: Field[]
  renderer: object
  /** All things as they are at a time, always in the same order. */
  observe(time: number): Observation[]
}
