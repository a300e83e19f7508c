import type { Field, GeometryTypeName } from '../database/Table'

export interface Observation {
  geometry: object
  attributes: Record<string, string | number | null>
}

/** What a stream service tells of, and how often. */
export default interface Stream {
  geometryType: GeometryTypeName
  displayField: string
  /** The field that tells which observations are of the same thing. */
  trackIdField: string
  startTimeField: string
  fields: Field[]
  /** Milliseconds from one round of observations to the next. */
  interval: number
  observe(time: number): Observation[]
}
