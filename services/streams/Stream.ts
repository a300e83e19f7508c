import type { Field, GeometryTypeName } from '../database/Table'

export interface Observation {
  /** In degrees. */
  geometry: { x: number; y: number; spatialReference: { wkid: 4326 } }
  attributes: Record<string, string | number | null>
}

/** What a stream service reports, and how it's drawn. */
export default interface Stream {
  geometryType: GeometryTypeName
  displayField: string
  /** The field that identifies the observed object. */
  trackIdField: string
  startTimeField: string
  fields: Field[]
  renderer: object
  /** The state of all objects at a time, always in the same order. */
  observe(time: number): Observation[]
}
