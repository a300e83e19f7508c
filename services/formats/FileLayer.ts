import type { GeoJson, Kind } from '../geometry/json'

/** Dates are text such as "2025-02-01", so that a day is the same in every time zone. */
export type Attributes = Record<string, string | number | null>

export interface FileField {
  name: string
  type: `corvaneFieldType${'String' | 'Integer' | 'Double' | 'Date'}`
  alias: string
  length?: number
}

/** The records of a file that have the same type of geometry. */
export interface FileLayer {
  name: string
  /** The definition of the coordinate system. Without it, coordinates are in degrees. */
  reference?: string
  kind?: Kind
  fields: FileField[]
  features: { geometry: GeoJson | null; attributes: Attributes }[]
}

export type FileFeature = { geometry: GeoJson | null; attributes: Record<string, unknown> }
