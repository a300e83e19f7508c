import readClause, {
  type Expression,
  type Field,
  findFieldByName,
  type Value,
} from '../../../rules/where/readClause'
import UnreadableClause from '../../../rules/where/UnreadableClause'
import { quote } from '../../database/columns'
import ServiceFault from '../../ServiceFault'
import type Values from '../Values'

/**
 * Converts a clause for a layer to SQL. Only names of fields and words of the grammar become part of the statement's
 * text. Everything else is passed as a value.
 */
export default function compileWhere(clause: string, fields: Field[], values: Values): string {
  if (!clause.trim()) return 'true'
  try {
    const condition = readClause(clause, (name) => findFieldByName(fields, name))
    return writeSql(condition, values)
  } catch (error) {
    throw error instanceof UnreadableClause ? new ServiceFault(400, error.summary, error.details) : error
  }
}

const now = "(now() AT TIME ZONE 'UTC')"

/** Operators that aren't simply written between their operands. */
const writers: { [op in Expression['op']]?: (...parts: string[]) => string } = {
  NOT: (part) => `NOT ${part}`,
  'IS NULL': (part) => `${part} IS NULL`,
  LIKE: (text, pattern, escapeCharacter) => `${text} LIKE ${pattern} ESCAPE ${escapeCharacter}`,
  // Integers would soon overflow, and lose the remainder of a division.
  '+': (left, right) => `${left}::float8 + ${right}`,
  '-': (left, right) => `${left}::float8 - ${right}`,
  '*': (left, right) => `${left}::float8 * ${right}`,
  // A record that would divide by zero doesn't match, and doesn't stop the query.
  '/': (left, right) => `${left}::float8 / nullif(${right}, 0)`,
  // In upper case, "Straße" is "STRASSE".
  UPPER: (text) => `upper(replace(${text}, 'ß', 'ss'))`,
  LOWER: (text) => `lower(${text})`,
  'as text': (part) => `${part}::text`,
  'days between': (left, right) => `extract(epoch FROM ${left} - ${right})::float8 / 86400`,
  'add days': (date, days) => `${date} + ${days} * interval '1 day'`,
  CURRENT_TIMESTAMP: () => now,
  CURRENT_DATE: () => `date_trunc('day', ${now})`,
}

function writeSql(expression: Expression, values: Values, other?: Expression): string {
  const { op, type } = expression
  if (op === 'value')
    return values.add(toParameter(expression.value, type), columnType(type, [expression.value], other))
  if (op === 'field') {
    const name = quote(expression.field.name)
    // Compares with the numbers that users see, not with their stored approximations.
    return /Single$/.test(String(expression.field.type)) ? `${name}::text::float8` : name
  }
  if (op === 'IN') {
    const { operand, list } = expression
    // A list is a single value of the statement, no matter how long it is.
    const parameters = list.map((value) => toParameter(value, operand.type))
    return `(${writeSql(operand, values)} = ANY(${values.add(parameters, `${columnType(operand.type, list, operand)}[]`)}))`
  }
  const [left, right] = expression.parts
  const parts = expression.parts.map((part) => writeSql(part, values, part === left ? right : left))
  return `(${writers[op]?.(...parts) ?? parts.join(` ${op} `)})`
}

function toParameter(value: Value, type: Expression['type']): Value {
  return value !== null && type === 'date' ? new Date(value).toISOString().slice(0, -1) : value
}

/** Whole numbers are compared as integers, so that the table's key finds a record at once. */
function columnType(type: Expression['type'], values: Value[], other?: Expression): string {
  if (type === 'date') return 'timestamp'
  if (type === 'id') return 'uuid'
  if (type !== 'number') return 'text'
  const isIntegerField = other?.op === 'field' && /(OID|Integer)$/.test(String(other.field.type))
  const fits =
    isIntegerField && values.every((value) => Number.isInteger(value) && Math.abs(Number(value)) < 2 ** 31)
  return fits ? 'int' : 'float8'
}
