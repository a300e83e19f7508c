import readClause, { type Field, fieldNamed, type Piece, readId, type Value } from './readClause'
import readDate from './readDate'

type Attributes = Record<string, unknown>
/** Null if the result is unknown, as in most operations with null. */
type Result = string | number | boolean | null
type Reader = (attributes: Attributes) => Result
type Work = (left?: Result, right?: Result) => Result

/**
 * Turns a `where` clause into a function that checks attributes. Pass the fields if you know them: without their types,
 * a date looks like any other number.
 */
export default function readWhere(clause: string, fields: Field[] = []): (attributes: Attributes) => boolean {
  if (!clause.trim()) return () => true
  const holds = read(readClause(clause, (name) => fieldNamed(fields, name) ?? { name }))
  return (attributes) => holds(attributes) === true
}

const day = 86_400_000

/** For values that aren't null. */
const operations: { [does in Piece['does']]?: (left: never, right: never) => Result } = {
  '=': (left: Result, right: Result) => left === right,
  '<>': (left: Result, right: Result) => left !== right,
  '<': (left: number, right: number) => left < right,
  '>': (left: number, right: number) => left > right,
  '<=': (left: number, right: number) => left <= right,
  '>=': (left: number, right: number) => left >= right,
  NOT: (truth: boolean) => !truth,
  '+': (left: number, right: number) => left + right,
  '-': (left: number, right: number) => left - right,
  '*': (left: number, right: number) => left * right,
  '/': (left: number, right: number) => (right ? left / right : null),
  '||': (left: string, right: string) => left + right,
  UPPER: (text: string) => text.toUpperCase(),
  LOWER: (text: string) => text.toLowerCase(),
  'as text': String,
  'days between': (left: number, right: number) => (left - right) / day,
  'add days': (date: number, days: number) => date + days * day,
  CURRENT_TIMESTAMP: () => Date.now(),
  CURRENT_DATE: () => Math.floor(Date.now() / day) * day,
}

function read(piece: Piece): Reader {
  const { does } = piece
  if (does === 'value') return () => piece.value
  if (does === 'field') return readField(piece.field.name, piece.type)
  if (does === 'IN') return isAmong(read(piece.of), piece.list)
  const [first] = piece.parts
  const parts = piece.parts.map(read)
  const [left, right] = parts as [Reader, Reader]
  if (does === 'AND' || does === 'OR') return join(parts, does === 'OR')
  if (does === 'IS NULL') return (attributes) => left(attributes) === null
  if (does === 'LIKE') return isLike(parts as [Reader, Reader, Reader])
  const isDateText = does === 'as text' && first!.type === 'date'
  const work = (isDateText ? dateText : operations[does]) as Work
  // Without a type for the field, each record's value shows it.
  const isOpen = first?.type === 'unknown'
  return (attributes) => {
    const [x, given] = [left?.(attributes), right?.(attributes)]
    const y = isOpen ? beside(given!, typeof x === 'string') : given
    return x === null || y === null ? null : work(x, y)
  }
}

/** All other types are numbers. */
const kinds: { [type in Piece['type']]?: (value: unknown) => Value } = {
  text: String,
  id: (value) => readId(String(value)) ?? null,
  unknown: (value) => (typeof value === 'string' ? value : numberOf(value)),
}

function readField(name: string, type: Piece['type']): Reader {
  const { [type]: convert = numberOf } = kinds
  let key = name
  return (attributes) => {
    if (!Object.hasOwn(attributes, key)) {
      const names = Object.keys(attributes).map((name) => ({ name }))
      key = fieldNamed(names, name)?.name ?? name
    }
    const value = attributes[key]
    return value === null || value === undefined ? null : convert(value)
  }
}

/** Dates are in milliseconds, but some services write them, and all numbers, as text. */
function numberOf(value: unknown): number | null {
  const number = typeof value === 'string' && !value.trim() ? Number.NaN : Number(value)
  return Number.isNaN(number) ? (readDate(String(value)) ?? null) : number
}

/** Converts a value to text or a number, to match what it is compared with. */
function beside(value: Result, isText: boolean): Result {
  if (value === null || (typeof value === 'string') === isText) return value
  return isText ? String(value) : numberOf(value)
}

function isAmong(read: Reader, list: Value[]): Reader {
  const [numbers, texts] = [false, true].map((isText) => new Set(list.map((value) => beside(value, isText))))
  return (attributes) => {
    const value = read(attributes)
    const values = typeof value === 'string' ? texts! : numbers!
    return value === null ? null : values.has(value) || (values.has(null) ? null : false)
  }
}

function join(parts: Reader[], decisive: boolean): Reader {
  return (attributes) => {
    let truth: Result = !decisive
    for (const part of parts) {
      const one = part(attributes)
      if (one === decisive) return decisive
      if (one === null) truth = null
    }
    return truth
  }
}

/** A date as the database writes it: "2020-05-01 12:30:00.5". */
function dateText(time: number): string {
  return new Date(time).toISOString().replace(/T|\.?0*Z$/g, (part) => (part === 'T' ? ' ' : ''))
}

function isLike([text, pattern, mark]: [Reader, Reader, Reader]): Reader {
  let last: Result = null
  let fits = (_: string) => false
  return (attributes) => {
    const [value, wanted] = [text(attributes), pattern(attributes)]
    if (value === null || wanted === null) return null
    if (wanted !== last) fits = readPattern(String(wanted), mark(attributes))
    last = wanted
    return fits(String(value))
  }
}

/** Searches for each part between two "%" after the end of the previous one, so no text takes long. */
function readPattern(pattern: string, mark: Result): (text: string) => boolean {
  const sources = ['^']
  let isPlain = false
  for (const letter of pattern) {
    const isMark: boolean = !isPlain && letter === mark
    if (!isPlain && letter === '%') sources.push('')
    else if (!isMark)
      sources[sources.length - 1] +=
        !isPlain && letter === '_' ? '.' : letter.replace(/[\\^$.*+?()[\]{}|/]/, '\\$&')
    isPlain = isMark
  }
  sources[sources.length - 1] += '$'
  const parts = sources.map((source) => new RegExp(source, 'gsu'))
  return (text) => {
    let at = 0
    return parts.every((part) => {
      part.lastIndex = at
      const isThere = part.test(text)
      at = part.lastIndex
      return isThere
    })
  }
}
