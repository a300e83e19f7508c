import addTo from '../addTo'
import type { GeoJson, Kind } from '../geometry/json'
import ServiceFault from '../ServiceFault'
import type { Attributes, FileFeature, FileField, FileLayer } from './FileLayer'

export const maxRecords = 200_000
/** Database tables can't have more columns. */
const maxColumns = 1600
/** Responses can't hold more values. Each record gets all columns, however few it came with. */
const maxValues = 5_000_000

const kinds: Record<string, Kind> = {
  Point: 'corvaneGeometryPoint',
  MultiPoint: 'corvaneGeometryMultipoint',
  LineString: 'corvaneGeometryPolyline',
  MultiLineString: 'corvaneGeometryPolyline',
  Polygon: 'corvaneGeometryPolygon',
  MultiPolygon: 'corvaneGeometryPolygon',
}

/**
 * Creates layers from any records, one for each type of geometry, with fields that fit the values. Files that database
 * tables are created from (`isUnlimited`) can have any number of records.
 */
export default function layersOf(name: string, features: FileFeature[], isUnlimited = false): FileLayer[] {
  if (!features.length) throw new ServiceFault(400, `"${name}" has no records.`)
  const names = new Set<string>()
  for (const { attributes } of features) for (const key of Object.keys(attributes)) names.add(key)
  checkTable(name, names.size, isUnlimited ? 1 : features.length)
  const fields = [...names].map((key) => fieldOf(key, features))
  const groups = new Map<Kind | undefined, FileLayer['features']>()
  // In a shapefile of multipoints, one with a single point is stored as a point.
  const hasMultipoints = features.some(({ geometry }) => geometry?.type === 'MultiPoint')
  for (const { geometry, attributes } of features) {
    const isMultipoint = hasMultipoints && geometry?.type === 'Point'
    const kind = isMultipoint ? 'corvaneGeometryMultipoint' : kindOf(name, geometry)
    addTo(groups, kind, { geometry, attributes: valuesOf(attributes, fields) })
  }
  // Records without a location go to the first layer.
  const withoutGeometry = groups.size > 1 ? groups.get(undefined) : undefined
  if (withoutGeometry) groups.delete(undefined)
  return [...groups].map(([kind, features], index) => ({
    name,
    kind,
    fields,
    features: withoutGeometry && !index ? [...features, ...withoutGeometry] : features,
  }))
}

export function checkTable(name: string, columnCount: number, recordCount = 1) {
  if (columnCount > maxColumns) throw new ServiceFault(413, `"${name}" has more than ${maxColumns} columns.`)
  if (recordCount > maxRecords) throw tooManyRecordsFault(name)
  if (columnCount * recordCount > maxValues)
    throw new ServiceFault(413, `"${name}" has too much data. Use fewer columns or records.`)
}

export function tooManyRecordsFault(name: string): ServiceFault {
  return new ServiceFault(413, `"${name}" has more than ${maxRecords.toLocaleString('en')} records.`)
}

function kindOf(name: string, geometry: GeoJson | null): Kind | undefined {
  if (!geometry) return
  const kind = kinds[geometry.type]
  if (!kind) throw new ServiceFault(400, `"${name}" contains a ${geometry.type}, which can't be read.`)
  return kind
}

function fieldOf(name: string, features: FileFeature[]): FileField {
  const common = { name, alias: name }
  let type: FileField['type'] | undefined
  let length = 1
  for (const { attributes } of features) {
    const value = attributes[name]
    if (isEmpty(value)) continue
    const valueType = typeOf(value)
    if (valueType === 'corvaneFieldTypeString') length = Math.max(length, textOf(value).length)
    if (!type || type === valueType) type = valueType
    else if (type === 'corvaneFieldTypeString' || valueType === 'corvaneFieldTypeString')
      type = 'corvaneFieldTypeString'
    else type = 'corvaneFieldTypeDouble'
  }
  if (type && type !== 'corvaneFieldTypeString') return { ...common, type }
  return { ...common, type: 'corvaneFieldTypeString', length: Math.max(length, 50) }
}

function typeOf(value: unknown): FileField['type'] {
  if (value instanceof Date) return 'corvaneFieldTypeDate'
  if (typeof value !== 'number') return 'corvaneFieldTypeString'
  const isInteger = Number.isInteger(value) && Math.abs(value) < 2 ** 31
  return isInteger ? 'corvaneFieldTypeInteger' : 'corvaneFieldTypeDouble'
}

function valuesOf(attributes: Record<string, unknown>, fields: FileField[]): Attributes {
  return Object.fromEntries(
    fields.map(({ name, type }) => {
      const value = attributes[name]
      if (isEmpty(value)) return [name, null]
      return [name, /String|Date/.test(type) ? textOf(value) : Number(value)]
    }),
  )
}

function isEmpty(value: unknown): boolean {
  return value == null || value === '' || Number.isNaN(value)
}

function textOf(value: unknown): string {
  if (value instanceof Date) return value.toISOString().slice(0, 10)
  // The database can't store null characters, and nobody sees them.
  return (typeof value === 'object' ? JSON.stringify(value) : String(value)).replaceAll('\0', '')
}
