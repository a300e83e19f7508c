import readDate from './readDate'
import readTokens, { type Token } from './readTokens'
import UnreadableClause from './UnreadableClause'

/** The type of a piece's value. "unknown" is for fields without a type: each record's value shows it. */
type Type = 'text' | 'number' | 'date' | 'id' | 'truth' | 'null' | 'unknown'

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

export type Piece = { type: Type } & (
  | { does: 'value'; value: Value }
  | { does: 'field'; field: Field }
  /** Whether a piece has one of the listed values. */
  | { does: 'IN'; of: Piece; list: Value[] }
  | { does: Operation; parts: Piece[] }
)

/**
 * Parses a `where` clause. `find` has to know each field that it names, and literals must fit what they are compared
 * with. The clause may come from a stranger, so its length and depth are limited.
 */
export default function readClause(clause: string, find: (name: string) => Field | undefined): Piece {
  return new Clause(clause, find).read()
}

/** The field that a clause names, in any case, and with or without the name of its table in front. */
export function fieldNamed<T extends { name: string }>(fields: T[], name: string): T | undefined {
  const whole = name.toUpperCase()
  const find = (wanted: string) => fields.find(({ name }) => name.toUpperCase() === wanted)
  return find(whole) ?? find(whole.slice(whole.lastIndexOf('.') + 1))
}

/** No reasonable clause has deeper nesting. */
const deepest = 100
/** Operands in a clause, because each record is checked against all of them. Lists of values can be longer. */
const longest = 10_000
/** Operators in the calculations of one comparison. They are parsed as nested pieces. */
const longestSum = 1000
/** Characters in a pattern, because each record's text is compared with all of them repeatedly. */
const longestPattern = 1000

/** The operator to use if the two sides are swapped. */
const turned = { '=': '=', '<>': '<>', '!=': '<>', '<': '>', '>': '<', '<=': '>=', '>=': '<=' } as const
type Sign = keyof typeof turned

class Clause {
  #tokens: Token[]
  #index = 0
  #depth = 0
  #parts = 0
  #letters = 0
  #signs = 0

  constructor(
    private clause: string,
    private find: (name: string) => Field | undefined,
  ) {
    this.#tokens = readTokens(clause)
  }

  read(): Piece {
    const condition = this.#truth(this.#disjunction())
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
    const rest = this.clause.slice(this.#next.at, this.#next.at + 40)
    throw new UnreadableClause('The clause is not valid.', [`${reason}: ${rest || 'the end of the clause'}`])
  }

  #disjunction(): Piece {
    return this.#chain('OR', () => this.#chain('AND', () => this.#negation()))
  }

  #chain(word: 'AND' | 'OR', read: () => Piece): Piece {
    const first = read()
    if (!this.#take(word)) return first
    const parts = [this.#truth(first)]
    do parts.push(this.#truth(read()))
    while (this.#take(word))
    return { does: word, type: 'truth', parts }
  }

  #negation(): Piece {
    let isNot = false
    while (this.#take('NOT')) isNot = !isNot
    const start = this.#index
    const left = this.#sum()
    const holds = this.#comparison(left, this.#index - start)
    if (holds) this.#signs = 0
    return isNot ? not(this.#truth(holds ?? left), true) : (holds ?? left)
  }

  #comparison(left: Piece, length: number): Piece | undefined {
    const sign = Object.keys(turned).find((sign) => this.#take(sign))
    if (sign) return this.#compare(left, sign as Sign, this.#sum())
    if (this.#take('IS')) {
      const isNot = this.#take('NOT')
      this.#expect('NULL')
      return not({ does: 'IS NULL', type: 'truth', parts: [left] }, isNot)
    }
    const isNot = this.#take('NOT')
    if (this.#take('LIKE')) return not(this.#like(left), isNot)
    if (this.#take('IN')) return not(this.#among(left, length), isNot)
    if (this.#take('BETWEEN')) return not(this.#between(left), isNot)
    if (isNot) this.#fail()
  }

  #between(left: Piece): Piece {
    const low = this.#compare(left, '>=', this.#sum())
    this.#expect('AND')
    return { does: 'AND', type: 'truth', parts: [low, this.#compare(left, '<=', this.#sum())] }
  }

  #like(left: Piece): Piece {
    const before = this.#letters
    const pattern = this.#as(this.#sum(), 'text')
    if (this.#letters - before > longestPattern)
      throw new UnreadableClause(`A pattern can have up to ${longestPattern} characters.`)
    const mark = this.#take('ESCAPE') ? this.#next : undefined
    if (mark && (mark.kind !== 'text' || [...mark.value].length > 1)) this.#fail('A letter is expected')
    if (mark) this.#index++
    return { does: 'LIKE', type: 'truth', parts: [this.#asText(left), pattern, literal(mark?.value ?? '')] }
  }

  #among(left: Piece, length: number): Piece {
    this.#expect('(')
    const tests: Piece[] = []
    const list: Value[] = []
    do {
      const option = this.#sum()
      if (isLiteral(option) && left.type !== 'null') {
        list.push(this.#value(option.value, left.type))
        this.#parts--
      } else if (tests.push(this.#compare(left, '=', option)) * length > longest) this.#fail('Too long')
    } while (this.#take(','))
    this.#expect(')')
    if (list.length) tests.push({ does: 'IN', type: 'truth', of: left, list })
    return tests.length > 1 ? { does: 'OR', type: 'truth', parts: tests } : tests[0]!
  }

  #compare(left: Piece, sign: Sign, right: Piece): Piece {
    const type = commonType(left, right)
    if (!type || type === 'truth') this.#fail('Values of different kinds before')
    const parts = [this.#as(left, type), this.#as(right, type)]
    if (isLiteral(left)) return { does: turned[sign], type: 'truth', parts: parts.reverse() }
    return { does: turned[turned[sign]], type: 'truth', parts }
  }

  #sum(): Piece {
    return this.#steps(['||', '+', '-'], () => this.#steps(['*', '/'], () => this.#unary()))
  }

  #steps(signs: ('||' | '+' | '-' | '*' | '/')[], read: () => Piece): Piece {
    let left = read()
    for (;;) {
      const sign = signs.find((candidate) => this.#take(candidate))
      if (!sign) return left
      if (++this.#signs > longestSum) this.#fail('Too long')
      left = this.#calculate(left, sign, read())
    }
  }

  #calculate(left: Piece, does: '||' | '+' | '-' | '*' | '/', right: Piece): Piece {
    if (does === '||') return { does, type: 'text', parts: [this.#asText(left), this.#asText(right)] }
    if (does === '-' && right.type === 'date' && (left.type === 'date' || left.type === 'unknown'))
      return { does: 'days between', type: 'number', parts: [this.#as(left, 'date'), right] }
    if (left.type !== 'date' || does === '*' || does === '/')
      return { does, type: 'number', parts: [this.#as(left, 'number'), this.#as(right, 'number')] }
    const days = this.#as(does === '-' ? this.#minus(right) : right, 'number')
    return { does: 'add days', type: 'date', parts: [left, days] }
  }

  #unary(): Piece {
    let negative = false
    for (;;) {
      if (this.#take('-')) negative = !negative
      else if (!this.#take('+')) break
    }
    const piece = this.#operand()
    return negative ? this.#minus(piece) : piece
  }

  #minus(piece: Piece): Piece {
    if (isLiteral(piece) && typeof piece.value === 'number') return literal(-piece.value)
    return this.#calculate(literal(0), '-', piece)
  }

  #operand(): Piece {
    const token = this.#next
    if (this.#take('(')) return this.#nested(() => this.#disjunction())
    if (++this.#parts > longest) this.#fail('Too long')
    this.#index++
    const { kind, value } = token
    if (kind === 'text') this.#letters += value.length
    if (kind === 'text') return literal(value)
    if (kind === 'number') return literal(Number(value))
    const piece = kind === 'word' && this.#word(value.toUpperCase())
    if (piece) return piece
    const isName = kind === 'word' || kind === 'name'
    const field = isName && this.find(value)
    if (field) return { does: 'field', type: typeOf(field), field }
    this.#index--
    return this.#fail(isName ? 'Unknown field' : undefined)
  }

  /** Reads up to the closing parenthesis. */
  #nested(read: () => Piece): Piece {
    if (++this.#depth > deepest) this.#fail('Nested too deeply')
    const inner = read()
    this.#expect(')')
    this.#depth--
    return inner
  }

  /** Reads a function or constant. Undefined if the word is a name. */
  #word(does: string): Piece | undefined {
    const { kind, value } = this.#next
    if ((does === 'TIMESTAMP' || does === 'DATE') && kind === 'text') {
      this.#index++
      return this.#as(literal(value), 'date')
    }
    if ((does === 'UPPER' || does === 'LOWER') && this.#take('(')) {
      const argument = this.#nested(() => this.#sum())
      return { does, type: 'text', parts: [this.#as(argument, 'text')] }
    }
    if (does === 'CURRENT_TIMESTAMP' || does === 'CURRENT_DATE') return { does, type: 'date', parts: [] }
    if (does === 'NULL') return literal(null)
  }

  #truth(piece: Piece): Piece {
    if (piece.type !== 'truth') this.#fail('A comparison is missing before')
    return piece
  }

  #asText(piece: Piece): Piece {
    if (piece.type === 'truth') this.#fail('A text is expected before')
    if (piece.type === 'text' || piece.type === 'unknown' || isLiteral(piece)) return this.#as(piece, 'text')
    return { does: 'as text', type: 'text', parts: [piece] }
  }

  /** Converts a literal to the expected type. All other pieces must have it already. */
  #as(piece: Piece, type: Type): Piece {
    if (isLiteral(piece)) return { ...piece, type, value: this.#value(piece.value, type) }
    if (piece.type !== type && piece.type !== 'unknown') this.#fail(`A ${type} is expected before`)
    return { ...piece, type }
  }

  #value(value: Value, type: Type): Value {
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

function not(piece: Piece, isNot: boolean): Piece {
  return isNot ? { does: 'NOT', type: 'truth', parts: [piece] } : piece
}

function literal(value: Value): Piece {
  const type = value === null ? 'null' : typeof value === 'string' ? 'text' : 'number'
  return { does: 'value', type, value }
}

/** Whether a piece takes its type from what it is compared with. */
function isLiteral(piece: Piece): piece is Piece & { does: 'value' } {
  return piece.does === 'value' && piece.type !== 'date'
}

/** The type for comparing two pieces. */
function commonType(left: Piece, right: Piece): Type | undefined {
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
