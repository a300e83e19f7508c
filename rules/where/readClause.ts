import readDate from './readDate'
import readTokens, { type Token } from './readTokens'
import UnreadableClause from './UnreadableClause'

/** The type of an expression's value. "unknown" is for fields without a type: each record's value shows it. */
type Type = 'text' | 'number' | 'date' | 'id' | 'boolean' | 'null' | 'unknown'

export interface Field {
  name: string
  /** The type in the layer's description, if there is one. */
  type?: string
}

/** A literal is always the second of the two values. */
type Comparison = '=' | '<>' | '<' | '>' | '<=' | '>='
type Calculation = '+' | '-' | '*' | '/' | 'days between' | 'add days' | 'CURRENT_TIMESTAMP' | 'CURRENT_DATE'
type Operation = Comparison | Calculation | TextOperation | 'AND' | 'OR' | 'NOT' | 'IS NULL'
/** "LIKE" has a text, a pattern, and an escape character. */
type TextOperation = 'LIKE' | '||' | 'UPPER' | 'LOWER' | 'as text'

/** Dates are in milliseconds, and IDs in lowercase without braces. */
export type Value = string | number | null

export type Expression = { type: Type } & (
  | { op: 'value'; value: Value }
  | { op: 'field'; field: Field }
  /** Whether the operand has one of the listed values. */
  | { op: 'IN'; operand: Expression; list: Value[] }
  | { op: Operation; parts: Expression[] }
)

/**
 * Parses a `where` clause. `findField` must find each field that the clause names, and literals must fit what they are
 * compared with. The clause may come from a stranger, so its length and depth are limited.
 */
export default function readClause(
  clause: string,
  findField: (name: string) => Field | undefined,
): Expression {
  return new ClauseParser(clause, findField).read()
}

/**
 * The field that a clause names, in any case, and with or without the name of its table in front. A file can have the
 * columns "NAME" and "name". In a copy, the second one has another name, and `sourceName` is the original. Blanks at
 * the ends of names don't matter, because they are removed from the entries of lists.
 */
export function findFieldByName<T extends { name: string; sourceName?: string }>(
  fields: T[],
  name: string,
): T | undefined {
  const fullName = name.trim().toUpperCase()
  const find = (uppercaseName: string) =>
    fields.find(({ name }) => name.trim().toUpperCase() === uppercaseName)
  return (
    fields.find((field) => (field.sourceName ?? field.name) === name) ??
    find(fullName) ??
    find(fullName.slice(fullName.lastIndexOf('.') + 1))
  )
}

/** No reasonable clause has deeper nesting. */
const maxDepth = 100
/** Operands in a clause, because each record is checked against all of them. Lists of values can be longer. */
const maxOperands = 10_000
/** Operators in the calculations of one comparison. They are parsed as nested expressions. */
const maxOperators = 1000
/** Characters in a pattern, because each record's text is compared with all of them repeatedly. */
const maxPatternLength = 1000

/** The operator to use if the two sides are swapped. */
const swappedOperators = {
  '=': '=',
  '<>': '<>',
  '!=': '<>',
  '<': '>',
  '>': '<',
  '<=': '>=',
  '>=': '<=',
} as const
type ComparisonOperator = keyof typeof swappedOperators

class ClauseParser {
  #tokens: Token[]
  #index = 0
  #depth = 0
  #operandCount = 0
  #characterCount = 0
  #operatorCount = 0

  constructor(
    private clause: string,
    private findField: (name: string) => Field | undefined,
  ) {
    this.#tokens = readTokens(clause)
  }

  read(): Expression {
    const condition = this.#expectCondition(this.#disjunction())
    if (this.#next.kind !== 'end') this.#fail()
    return condition
  }

  get #next(): Token {
    return this.#tokens[this.#index]!
  }

  /** Takes the next token if it is this word or sign. */
  #take(value: string): boolean {
    const { kind, value: next } = this.#next
    if (kind === 'word' ? next.toUpperCase() !== value : kind !== 'sign' || next !== value) return false
    this.#index++
    return true
  }

  #expect(value: string) {
    if (!this.#take(value)) this.#fail(`"${value}" is missing`)
  }

  #fail(reason = 'Not understood'): never {
    const rest = this.clause.slice(this.#next.position, this.#next.position + 40)
    throw new UnreadableClause('The clause is not valid.', [`${reason}: ${rest || 'the end of the clause'}`])
  }

  #disjunction(): Expression {
    return this.#chain('OR', () => this.#chain('AND', () => this.#negation()))
  }

  #chain(word: 'AND' | 'OR', read: () => Expression): Expression {
    const first = read()
    if (!this.#take(word)) return first
    const parts = [this.#expectCondition(first)]
    do parts.push(this.#expectCondition(read()))
    while (this.#take(word))
    return { op: word, type: 'boolean', parts }
  }

  #negation(): Expression {
    let isNot = false
    while (this.#take('NOT')) isNot = !isNot
    const start = this.#index
    const left = this.#sum()
    const comparison = this.#comparison(left, this.#index - start)
    if (comparison) this.#operatorCount = 0
    return isNot ? negateIf(this.#expectCondition(comparison ?? left), true) : (comparison ?? left)
  }

  #comparison(left: Expression, tokenCount: number): Expression | undefined {
    const operator = Object.keys(swappedOperators).find((operator) => this.#take(operator))
    if (operator) return this.#compare(left, operator as ComparisonOperator, this.#sum())
    if (this.#take('IS')) {
      const isNot = this.#take('NOT')
      this.#expect('NULL')
      return negateIf({ op: 'IS NULL', type: 'boolean', parts: [left] }, isNot)
    }
    const isNot = this.#take('NOT')
    if (this.#take('LIKE')) return negateIf(this.#like(left), isNot)
    if (this.#take('IN')) return negateIf(this.#inList(left, tokenCount), isNot)
    if (this.#take('BETWEEN')) return negateIf(this.#between(left), isNot)
    if (isNot) this.#fail()
  }

  #between(left: Expression): Expression {
    const low = this.#compare(left, '>=', this.#sum())
    this.#expect('AND')
    return { op: 'AND', type: 'boolean', parts: [low, this.#compare(left, '<=', this.#sum())] }
  }

  #like(left: Expression): Expression {
    const countBefore = this.#characterCount
    const pattern = this.#convert(this.#sum(), 'text')
    if (this.#characterCount - countBefore > maxPatternLength)
      throw new UnreadableClause(`A pattern can have up to ${maxPatternLength} characters.`)
    const escapeToken = this.#take('ESCAPE') ? this.#next : undefined
    if (escapeToken && (escapeToken.kind !== 'text' || [...escapeToken.value].length > 1))
      this.#fail('A letter is expected')
    if (escapeToken) this.#index++
    return {
      op: 'LIKE',
      type: 'boolean',
      parts: [this.#convertToText(left), pattern, literal(escapeToken?.value ?? '')],
    }
  }

  #inList(left: Expression, tokenCount: number): Expression {
    this.#expect('(')
    const tests: Expression[] = []
    const list: Value[] = []
    do {
      const option = this.#sum()
      if (isLiteral(option) && left.type !== 'null') {
        list.push(this.#convertValue(option.value, left.type))
        this.#operandCount--
      } else if (tests.push(this.#compare(left, '=', option)) * tokenCount > maxOperands)
        this.#fail('Too long')
    } while (this.#take(','))
    this.#expect(')')
    if (list.length) tests.push({ op: 'IN', type: 'boolean', operand: left, list })
    return tests.length > 1 ? { op: 'OR', type: 'boolean', parts: tests } : tests[0]!
  }

  #compare(left: Expression, operator: ComparisonOperator, right: Expression): Expression {
    const type = commonType(left, right)
    if (!type || type === 'boolean') this.#fail('Values of different kinds before')
    const parts = [this.#convert(left, type), this.#convert(right, type)]
    if (isLiteral(left)) return { op: swappedOperators[operator], type: 'boolean', parts: parts.reverse() }
    return { op: swappedOperators[swappedOperators[operator]], type: 'boolean', parts }
  }

  #sum(): Expression {
    return this.#operations(['||', '+', '-'], () => this.#operations(['*', '/'], () => this.#unary()))
  }

  #operations(operators: ('||' | '+' | '-' | '*' | '/')[], read: () => Expression): Expression {
    let left = read()
    for (;;) {
      const operator = operators.find((candidate) => this.#take(candidate))
      if (!operator) return left
      if (++this.#operatorCount > maxOperators) this.#fail('Too long')
      left = this.#calculate(left, operator, read())
    }
  }

  #calculate(left: Expression, op: '||' | '+' | '-' | '*' | '/', right: Expression): Expression {
    if (op === '||')
      return { op, type: 'text', parts: [this.#convertToText(left), this.#convertToText(right)] }
    if (op === '-' && right.type === 'date' && (left.type === 'date' || left.type === 'unknown'))
      return { op: 'days between', type: 'number', parts: [this.#convert(left, 'date'), right] }
    if (left.type !== 'date' || op === '*' || op === '/')
      return { op, type: 'number', parts: [this.#convert(left, 'number'), this.#convert(right, 'number')] }
    const days = this.#convert(op === '-' ? this.#minus(right) : right, 'number')
    return { op: 'add days', type: 'date', parts: [left, days] }
  }

  #unary(): Expression {
    let negative = false
    for (;;) {
      if (this.#take('-')) negative = !negative
      else if (!this.#take('+')) break
    }
    const expression = this.#operand()
    return negative ? this.#minus(expression) : expression
  }

  #minus(expression: Expression): Expression {
    if (isLiteral(expression) && typeof expression.value === 'number') return literal(-expression.value)
    return this.#calculate(literal(0), '-', expression)
  }

  #operand(): Expression {
    const token = this.#next
    if (this.#take('(')) return this.#nested(() => this.#disjunction())
    if (++this.#operandCount > maxOperands) this.#fail('Too long')
    this.#index++
    const { kind, value } = token
    if (kind === 'text') this.#characterCount += value.length
    if (kind === 'text') return literal(value)
    if (kind === 'number') return literal(Number(value))
    const expression = kind === 'word' && this.#functionOrConstant(value.toUpperCase())
    if (expression) return expression
    const isName = kind === 'word' || kind === 'name'
    const field = isName && this.findField(value)
    if (field) return { op: 'field', type: typeOf(field), field }
    this.#index--
    return this.#fail(isName ? 'Unknown field' : undefined)
  }

  /** Reads up to the closing parenthesis. */
  #nested(read: () => Expression): Expression {
    if (++this.#depth > maxDepth) this.#fail('Nested too deeply')
    const inner = read()
    this.#expect(')')
    this.#depth--
    return inner
  }

  /** Reads a function or constant. Undefined if the word is a name. */
  #functionOrConstant(op: string): Expression | undefined {
    const { kind, value } = this.#next
    if ((op === 'TIMESTAMP' || op === 'DATE') && kind === 'text') {
      this.#index++
      return this.#convert(literal(value), 'date')
    }
    if ((op === 'UPPER' || op === 'LOWER') && this.#take('(')) {
      const argument = this.#nested(() => this.#sum())
      return { op, type: 'text', parts: [this.#convert(argument, 'text')] }
    }
    if (op === 'CURRENT_TIMESTAMP' || op === 'CURRENT_DATE') return { op, type: 'date', parts: [] }
    if (op === 'NULL') return literal(null)
  }

  #expectCondition(expression: Expression): Expression {
    if (expression.type !== 'boolean') this.#fail('A comparison is missing before')
    return expression
  }

  #convertToText(expression: Expression): Expression {
    if (expression.type === 'boolean') this.#fail('A text is expected before')
    if (expression.type === 'text' || expression.type === 'unknown' || isLiteral(expression))
      return this.#convert(expression, 'text')
    return { op: 'as text', type: 'text', parts: [expression] }
  }

  /** Converts a literal to the expected type. All other expressions must have it already. */
  #convert(expression: Expression, type: Type): Expression {
    if (isLiteral(expression))
      return { ...expression, type, value: this.#convertValue(expression.value, type) }
    if (expression.type !== type && expression.type !== 'unknown') this.#fail(`A ${type} is expected before`)
    return { ...expression, type }
  }

  #convertValue(value: Value, type: Type): Value {
    if (value === null || type === 'unknown') return value
    const text = String(value)
    if (type === 'text') return text
    // No record has an invalid ID, so compare with one that doesn't exist.
    if (type === 'id') return readId(text) ?? '00000000-0000-0000-0000-000000000000'
    const number = type === 'date' ? readDate(text) : text.trim() ? Number(value) : undefined
    if (number !== undefined && Number.isFinite(number)) return number
    return this.#fail(`"${text.length > 40 ? `${text.slice(0, 40)}…` : text}" isn't a ${type}; before`)
  }
}

/** An ID in lowercase, without its braces. */
export function readId(text: string): string | undefined {
  return /^\s*\{?([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\}?\s*$/i.exec(text)?.[1]?.toLowerCase()
}

function negateIf(expression: Expression, isNot: boolean): Expression {
  return isNot ? { op: 'NOT', type: 'boolean', parts: [expression] } : expression
}

function literal(value: Value): Expression {
  const type = value === null ? 'null' : typeof value === 'string' ? 'text' : 'number'
  return { op: 'value', type, value }
}

/** Whether an expression takes its type from what it is compared with. */
function isLiteral(expression: Expression): expression is Expression & { op: 'value' } {
  return expression.op === 'value' && expression.type !== 'date'
}

/** The type for comparing two expressions. */
function commonType(left: Expression, right: Expression): Type | undefined {
  if (left.type === right.type) return left.type
  if (left.type === 'null') return right.type
  if (isLiteral(right)) return left.type
  if (isLiteral(left) || left.type === 'unknown') return right.type
  if (right.type === 'unknown') return left.type
}

function typeOf({ type = '' }: Field): Type {
  if (/String$/.test(type)) return 'text'
  if (/Date$/.test(type)) return 'date'
  if (/(GlobalID|GUID)$/.test(type)) return 'id'
  return /(OID|Integer|Single|Double)$/.test(type) ? 'number' : 'unknown'
}
