import type { GeoJson, Kind } from '../geometry/json'

/** Dates are texts such as "2025-02-01": a day is the same for all who read it, wherever they are. */
export type Attributes = Record<string, string | number | null>

export interface FileField {
  name: string
  type: `corvaneFieldType${'String' | 'Integer' | 'Double' | 'Date'}`
  alias: string
  length?: number
}

/** What a file holds of one kind: its records, with their places if they have any. */
export interface FileLayer {
  name: string
  /** The text of the system that the places are in; without it they are in degrees. */
  reference?: string
  kind?: Kind
  fields: FileField[]
  features: { geometry: GeoJson | null; attributes: Attributes }[]
}

export type FileFeature = { geometry: GeoJson | null; attributes: Record<string, unknown> }
