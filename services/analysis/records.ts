import type { LayerEntry } from '../catalog/types'
import type { FieldTypeName } from '../database/Table'
import fieldText from '../layers/fieldText'
import { dataFields } from './fields'

/** The records of a table, all in one text, as they are taken elsewhere. */
export function recordsOf(layer: LayerEntry): string {
  const values = [layer.geometryType ? 'shape::text' : 'NULL::text', ...dataFields(layer).map(fieldText)]
  const record = `json_build_array(VARIADIC ARRAY[${values.map((value) => `to_json(${value})`).join(', ')}])`
  return `'[' || string_agg(${record}::text, ',' ORDER BY "OBJECTID") || ']'`
}

/** A field's value within such a record, as its column takes it. */
export function columnOf(type: FieldTypeName, place: number): string {
  const text = `(record->>${place})`
  const name = `AS c${place}`
  if (type === 'corvaneFieldTypeString') return `${text} ${name}`
  if (type === 'corvaneFieldTypeDate')
    return `timestamp 'epoch' + ${text}::float8 * interval '1 millisecond' ${name}`
  return `${text}::float8${/Integer/.test(type) ? '::int' : ''} ${name}`
}
