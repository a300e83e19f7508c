import { quote } from '../database/columns'
import type { Field } from '../database/Table'

/** SQL for a field's value in the format that responses use. */
export default function fieldText({ name, type }: Field): string {
  if (type === 'corvaneFieldTypeDate') return `(extract(epoch FROM ${quote(name)}) * 1000)::bigint`
  if (type === 'corvaneFieldTypeGlobalID') return `'{' || upper(${quote(name)}::text) || '}'`
  return quote(name)
}

/** SQL for a number to calculate with. With single precision, a stored 7.1 would become 7.099999904632568. */
export function doubleText({ name, type }: Field): string {
  return `${quote(name)}${type === 'corvaneFieldTypeSingle' ? '::text' : ''}::float8`
}

/** SQL for a record's attributes as JSON text. */
export function attributesText(fields: Field[]): string {
  const columns = fields.map((field) => `${fieldText(field)} AS ${quote(field.name)}`)
  return columns.length ? `(SELECT row_to_json(a.*)::text FROM (SELECT ${columns.join(', ')}) AS a)` : "'{}'"
}
