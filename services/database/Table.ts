import type { ValueFormat } from '../../rules/fields/fieldText'

/** A table of the database: its fields as the services name them, and what it begins with. */
export default interface Table {
  /** In lower case. */
  name: string
  geometryType?: GeometryTypeName
  fields: Field[]
  /** What its columns were called in older databases, and what they are now. */
  formerNames?: [string, string][]
  /** Tells one state of the file that the records come from from another. */
  madeOf?: string
  /** The records that it begins with, always the same ones. */
  records(): Iterable<TableRecord>
  /** Statements that fill in what comes from other tables; they run once all are loaded. */
  completion?: string[]
  /** The fields that every edit fills by itself. */
  tracking?: Tracking
}

export interface TableRecord {
  /** In degrees. */
  geometry?: Shape
  /** By the names of the fields; dates as milliseconds. */
  attributes: Record<string, string | number | null>
}

export interface Tracking {
  creatorField: string
  creationDateField: string
  editorField: string
  editDateField: string
}

export type Position = number[]
export type Shape =
  | { type: 'Point'; coordinates: Position }
  | { type: 'LineString' | 'MultiPoint'; coordinates: Position[] }
  | { type: 'MultiLineString' | 'Polygon'; coordinates: Position[][] }
  | { type: 'MultiPolygon'; coordinates: Position[][][] }

export type GeometryTypeName =
  'corvaneGeometryPoint' | 'corvaneGeometryMultipoint' | 'corvaneGeometryPolyline' | 'corvaneGeometryPolygon'

export interface Field {
  name: string
  type: FieldTypeName
  alias: string
  length?: number
  nullable?: boolean
  editable?: boolean
  domain?: Domain
  /** What a new record holds where nothing is given. */
  defaultValue?: string | number
  /** How its values are written, if not as usual for their type. */
  format?: ValueFormat
  /** An expression of the record's other columns, which the database keeps up by itself. */
  computed?: string
  /** The coordinate of its point that it tells, in degrees: it follows the point, and nobody else fills it in. */
  axis?: 'X' | 'Y'
}

export type FieldTypeName =
  | 'corvaneFieldTypeOID'
  | 'corvaneFieldTypeGlobalID'
  | 'corvaneFieldTypeString'
  | 'corvaneFieldTypeInteger'
  | 'corvaneFieldTypeSmallInteger'
  | 'corvaneFieldTypeDouble'
  | 'corvaneFieldTypeSingle'
  | 'corvaneFieldTypeDate'

export type Domain = CodedValueDomain | RangeDomain

export interface CodedValueDomain {
  type: 'codedValue'
  name: string
  codedValues: { name: string; code: string | number }[]
}

export interface RangeDomain {
  type: 'range'
  name: string
  range: [number, number]
}
