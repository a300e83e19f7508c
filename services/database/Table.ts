import type { ValueFormat } from '../../rules/fields/fieldText'

/** A table of the database: its fields as the services name them, and its initial records. */
export default interface Table {
  /** In lowercase. */
  name: string
  geometryType?: GeometryTypeName
  fields: Field[]
  /** Pairs of column names: the one in older databases, and the current one. */
  formerNames?: [string, string][]
  /** Identifies the version of the file that the records come from. */
  madeOf?: string
  /** The initial records, which must be the same every time. */
  records(): Iterable<TableRecord>
  /** Statements that fill in values from other tables. They run after all tables have been loaded. */
  completion?: string[]
  /** The fields that every edit fills in automatically. */
  tracking?: Tracking
}

export interface TableRecord {
  /** In degrees. */
  geometry?: Shape
  /** By field name, with dates in milliseconds. */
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
  /** The value of new records if none is given. */
  defaultValue?: string | number
  /** The format of its values, if it isn't the usual one for their type. Null shows them as they are. */
  format?: ValueFormat | null
  /** An SQL expression of the record's other columns. The database keeps the value up to date. */
  computed?: string
  /**
   * The coordinate of the record's point that this field contains, in degrees. It follows the point and isn't editable.
   */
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
