import readClause, { type Field, fieldNamed, type Piece, type Value } from '../../../rules/where/readClause'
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
    const condition = readClause(clause, (name) => fieldNamed(fields, name))
    return write(condition, values)
  } catch (error) {
    throw error instanceof UnreadableClause ? new ServiceFault(400, error.summary, error.details) : error
  }
}

const now = "(now() AT TIME ZONE 'UTC')"

/** Operators that aren't simply written between their operands. */
const written: { [does in Piece['does']]?: (...parts: string[]) => string } = {
  NOT: (part) => `NOT ${part}`,
  'IS NULL': (part) => `${part} IS NULL`,
  LIKE: (text, pattern, mark) => `${text} LIKE ${pattern} ESCAPE ${mark}`,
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

function write(piece: Piece, values: Values, other?: Piece): string {
  const { does, type } = piece
  if (does === 'value')
    return values.add(parameter(piece.value, type), columnType(type, [piece.value], other))
  if (does === 'field') {
    const name = quote(piece.field.name)
    // Compares with the numbers that users see, not with their stored approximations.
    return /Single$/.test(String(piece.field.type)) ? `${name}::text::float8` : name
  }
  if (does === 'IN') {
    const { of, list } = piece
    // A list is a single value of the statement, no matter how long it is.
    const parameters = list.map((value) => parameter(value, of.type))
    return `(${write(of, values)} = ANY(${values.add(parameters, `${columnType(of.type, list, of)}[]`)}))`
  }
  const [left, right] = piece.parts
  const parts = piece.parts.map((part) => write(part, values, part === left ? right : left))
  return `(${written[does]?.(...parts) ?? parts.join(` ${does} `)})`
}

function parameter(value: Value, type: Piece['type']): Value {
  return value !== null && type === 'date' ? new Date(value).toISOString().slice(0, -1) : value
}

/** Whole numbers are compared as integers, so that the table's key finds a record at once. */
function columnType(type: Piece['type'], values: Value[], other?: Piece): string {
  if (type === 'date') return 'timestamp'
  if (type === 'id') return 'uuid'
  if (type !== 'number') return 'text'
  const isWhole = other?.does === 'field' && /(OID|Integer)$/.test(String(other.field.type))
  const fit = isWhole && values.every((value) => Number.isInteger(value) && Math.abs(Number(value)) < 2 ** 31)
  return fit ? 'int' : 'float8'
}
