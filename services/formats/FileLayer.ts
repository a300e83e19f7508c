import type { GeoJson, Kind } from '../geometry/json'

export type Attributes = Record<string, string | number | null>

export interface FileField {
  name: string
  type: `corvaneFieldType${'String' | 'Integer' | 'Double' | 'Date'}`
  alias: string
  length?: number
}

/** What a file holds of one kind: its records, with places in degrees if they have any. */
export interface FileLayer {
  name: string
  kind?: Kind
  fields: FileField[]
  features: { geometry: GeoJson | null; attributes: Attributes }[]
}

export type FileFeature = { geometry: GeoJson | null; attributes: Record<string, unknown> }
