import type { LayerEntry } from '../catalog/types'
import type { FieldTypeName } from '../database/Table'
import fieldText from '../layers/fieldText'
import { dataFields } from './fields'

/** The SQL for all records of a table as one JSON text, to copy them elsewhere. */
export function recordsOf(layer: LayerEntry): string {
  const values = [layer.geometryType ? 'shape::text' : 'NULL::text', ...dataFields(layer).map(fieldText)]
  const record = `json_build_array(VARIADIC ARRAY[${values.map((value) => `to_json(${value})`).join(', ')}])`
  return `'[' || string_agg(${record}::text, ',' ORDER BY "OBJECTID") || ']'`
}

/** The SQL for a field's value in such a record, with the type of its column. */
export function columnOf(type: FieldTypeName, index: number): string {
  const text = `(record->>${index})`
  const name = `AS c${index}`
  if (type === 'corvaneFieldTypeString') return `${text} ${name}`
  if (type === 'corvaneFieldTypeDate')
    return `timestamp 'epoch' + ${text}::float8 * interval '1 millisecond' ${name}`
  return `${text}::float8${/Integer/.test(type) ? '::int' : ''} ${name}`
}
