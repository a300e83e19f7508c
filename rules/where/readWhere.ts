import readClause, { type Expression, type Field, findFieldByName, readId, type Value } from './readClause'
import readDate from './readDate'

type Attributes = Record<string, unknown>
/** Null if the result is unknown, as in most operations with null. */
type Result = string | number | boolean | null
type Evaluate = (attributes: Attributes) => Result
type Operate = (left?: Result, right?: Result) => Result

/**
 * Turns a `where` clause into a function that checks attributes. Pass the fields if you know them: without their types,
 * a date looks like any other number.
 */
export default function readWhere(clause: string, fields: Field[] = []): (attributes: Attributes) => boolean {
  if (!clause.trim()) return () => true
  const matches = compile(readClause(clause, (name) => findFieldByName(fields, name) ?? { name }))
  return (attributes) => matches(attributes) === true
}

const day = 86_400_000

/** For values that aren't null. */
const operations: { [op in Expression['op']]?: (left: never, right: never) => Result } = {
  '=': (left: Result, right: Result) => left === right,
  '<>': (left: Result, right: Result) => left !== right,
  '<': (left: number, right: number) => left < right,
  '>': (left: number, right: number) => left > right,
  '<=': (left: number, right: number) => left <= right,
  '>=': (left: number, right: number) => left >= right,
  NOT: (condition: boolean) => !condition,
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

function compile(expression: Expression): Evaluate {
  const { op } = expression
  if (op === 'value') return () => expression.value
  if (op === 'field') return readField(expression.field.name, expression.type)
  if (op === 'IN') return compileIn(compile(expression.operand), expression.list)
  const [first] = expression.parts
  const parts = expression.parts.map(compile)
  const [left, right] = parts as [Evaluate, Evaluate]
  if (op === 'AND' || op === 'OR') return combineConditions(parts, op === 'OR')
  if (op === 'IS NULL') return (attributes) => left(attributes) === null
  if (op === 'LIKE') return compileLike(parts as [Evaluate, Evaluate, Evaluate])
  const isDateText = op === 'as text' && first!.type === 'date'
  const operate = (isDateText ? dateText : operations[op]) as Operate
  // Without a type for the field, each record's value shows it.
  const isUntyped = first?.type === 'unknown'
  return (attributes) => {
    const [x, other] = [left?.(attributes), right?.(attributes)]
    const y = isUntyped ? matchType(other!, typeof x === 'string') : other
    return x === null || y === null ? null : operate(x, y)
  }
}

/** All other types are numbers. */
const converters: { [type in Expression['type']]?: (value: unknown) => Value } = {
  text: String,
  id: (value) => readId(String(value)) ?? null,
  unknown: (value) => (typeof value === 'string' ? value : numberOf(value)),
}

function readField(name: string, type: Expression['type']): Evaluate {
  const { [type]: convert = numberOf } = converters
  let key = name
  return (attributes) => {
    if (!Object.hasOwn(attributes, key)) {
      const names = Object.keys(attributes).map((name) => ({ name }))
      key = findFieldByName(names, name)?.name ?? name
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
function matchType(value: Result, isText: boolean): Result {
  if (value === null || (typeof value === 'string') === isText) return value
  return isText ? String(value) : numberOf(value)
}

function compileIn(evaluate: Evaluate, list: Value[]): Evaluate {
  const [numbers, texts] = [false, true].map(
    (isText) => new Set(list.map((value) => matchType(value, isText))),
  )
  return (attributes) => {
    const value = evaluate(attributes)
    const values = typeof value === 'string' ? texts! : numbers!
    return value === null ? null : values.has(value) || (values.has(null) ? null : false)
  }
}

function combineConditions(parts: Evaluate[], decisive: boolean): Evaluate {
  return (attributes) => {
    let combined: Result = !decisive
    for (const part of parts) {
      const result = part(attributes)
      if (result === decisive) return decisive
      if (result === null) combined = null
    }
    return combined
  }
}

/** A date as the database writes it: "2020-05-01 12:30:00.5". */
function dateText(time: number): string {
  return new Date(time).toISOString().replace(/T|\.?0*Z$/g, (part) => (part === 'T' ? ' ' : ''))
}

function compileLike([text, pattern, escapeCharacter]: [Evaluate, Evaluate, Evaluate]): Evaluate {
  let lastPattern: Result = null
  let matches = (_: string) => false
  return (attributes) => {
    const [value, currentPattern] = [text(attributes), pattern(attributes)]
    if (value === null || currentPattern === null) return null
    if (currentPattern !== lastPattern)
      matches = compilePattern(String(currentPattern), escapeCharacter(attributes))
    lastPattern = currentPattern
    return matches(String(value))
  }
}

/** Searches for each part between two "%" after the end of the previous one, so no text takes long. */
function compilePattern(pattern: string, escapeCharacter: Result): (text: string) => boolean {
  const sources = ['^']
  let isEscaped = false
  for (const letter of pattern) {
    const isEscape: boolean = !isEscaped && letter === escapeCharacter
    if (!isEscaped && letter === '%') sources.push('')
    else if (!isEscape)
      sources[sources.length - 1] +=
        !isEscaped && letter === '_' ? '.' : letter.replace(/[\\^$.*+?()[\]{}|/]/, '\\$&')
    isEscaped = isEscape
  }
  sources[sources.length - 1] += '$'
  const patterns = sources.map((source) => new RegExp(source, 'gsu'))
  return (text) => {
    let position = 0
    return patterns.every((part) => {
      part.lastIndex = position
      const isFound = part.test(text)
      position = part.lastIndex
      return isFound
    })
  }
}
