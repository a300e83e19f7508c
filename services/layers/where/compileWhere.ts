import { quote } from '../../database/columns'
import type { Field } from '../../database/Table'
import ServiceFault from '../../ServiceFault'
import type Values from '../Values'
import readDate from './readDate'
import readTokens, { type Token } from './readTokens'

type Type = 'text' | 'number' | 'date' | 'id' | 'truth' | 'null'

/** A piece of the clause; a literal keeps its value until it is known what it is compared with. */
interface Piece {
  type: Type
  sql: string
  literal?: string | number
  /** A field of whole numbers. */
  isWhole?: boolean
}

/**
 * Reads a clause against a layer's fields and writes it anew: only names of the fields and words from this
 * file get into the statement, everything else becomes one of its values.
 */
export default function compileWhere(clause: string, fields: Field[], values: Values): string {
  if (!clause.trim()) return 'true'
  return new Compiler(clause, fields, values).compile()
}

/** Deeper nesting isn't meant seriously. */
const deepest = 100
/** Each record is held against all of a clause, and the database reads sums as nests; lists may be longer. */
const longest = 10_000
const longestSum = 1000
/** Letters of what a text is like: each record's is held against all of them, again and again. */
const longestPattern = 1000
const comparisons = ['=', '<>', '!=', '<', '>', '<=', '>=']
const typesOfFunctions: Record<string, [takes: Type, gives: Type, sql: string]> = {
  UPPER: ['text', 'text', 'upper'],
  LOWER: ['text', 'text', 'lower'],
}

class Compiler {
  #tokens: Token[]
  #index = 0
  #depth = 0
  #parts = 0

  constructor(
    private clause: string,
    private fields: Field[],
    private values: Values,
  ) {
    this.#tokens = readTokens(clause)
  }

  compile(): string {
    const condition = this.#truth(this.#disjunction())
    if (this.#next.kind !== 'end') this.#fail()
    return condition
  }

  get #next(): Token {
    return this.#tokens[this.#index]
  }

  /** Takes the next token if it is this word or sign. */
  #take(value: string): boolean {
    const { kind } = this.#next
    if ((kind !== 'name' && kind !== 'sign') || this.#next.value !== value) return false
    this.#index++
    return true
  }

  #expect(value: string) {
    if (!this.#take(value)) this.#fail(`"${value}" is missing`)
  }

  #fail(reason = 'Not understood'): never {
    const rest = this.clause.slice(this.#next.at, this.#next.at + 40)
    throw new ServiceFault(400, 'The clause is not valid.', [`${reason}: ${rest || 'the end of the clause'}`])
  }

  #disjunction(): Piece {
    return this.#chain('OR', () => this.#chain('AND', () => this.#negation()))
  }

  #chain(word: string, read: () => Piece): Piece {
    const first = read()
    if (this.#next.value !== word || this.#next.kind !== 'name') return first
    const parts = [this.#truth(first)]
    while (this.#take(word)) parts.push(this.#truth(read()))
    return { type: 'truth', sql: `(${parts.join(` ${word} `)})` }
  }

  #negation(): Piece {
    let negated = false
    while (this.#take('NOT')) negated = !negated
    const piece = this.#predicate()
    return negated ? { type: 'truth', sql: `(NOT ${this.#truth(piece)})` } : piece
  }

  #predicate(): Piece {
    const left = this.#sum()
    for (const sign of comparisons) {
      if (this.#take(sign)) return this.#compare(left, sign === '!=' ? '<>' : sign, this.#sum())
    }
    if (this.#take('IS')) {
      const not = this.#take('NOT') ? ' NOT' : ''
      this.#expect('NULL')
      return { type: 'truth', sql: `(${this.#write(left)} IS${not} NULL)` }
    }
    const not = this.#take('NOT') ? 'NOT ' : ''
    if (this.#take('LIKE')) return this.#like(left, not)
    if (this.#take('BETWEEN')) {
      const low = this.#sum()
      this.#expect('AND')
      const high = this.#sum()
      const both = [this.#compare(left, '>=', low).sql, this.#compare(left, '<=', high).sql]
      return { type: 'truth', sql: `(${not}(${both.join(' AND ')}))` }
    }
    if (this.#take('IN')) return this.#among(left, not)
    if (not) this.#fail()
    return left
  }

  #like(left: Piece, not: string): Piece {
    const before = this.values.list.length
    const pattern = this.#as(this.#sum(), 'text')
    if (String(this.values.list.slice(before)).length > longestPattern)
      throw new ServiceFault(400, `A pattern may have ${longestPattern} letters.`)
    const escaping = this.#take('ESCAPE') ? this.#as(this.#sum(), 'text') : "''"
    return { type: 'truth', sql: `(${this.#asText(left)} ${not}LIKE ${pattern} ESCAPE ${escaping})` }
  }

  #among(left: Piece, not: string): Piece {
    this.#expect('(')
    const value = this.#write(left)
    const tests: string[] = []
    const literals: unknown[] = []
    do {
      const option = this.#sum()
      if (option.literal !== undefined && left.type !== 'null') {
        literals.push(this.#value(option.literal, left.type))
        this.#parts--
      } else tests.push(this.#compare(left, '=', option).sql)
    } while (this.#take(','))
    this.#expect(')')
    // However long a list is, it is one value of the statement.
    if (literals.length) {
      tests.push(`${value} = ANY(${this.values.add(literals, `${columnType(left, literals)}[]`)})`)
    }
    return { type: 'truth', sql: `(${not}(${tests.join(' OR ')}))` }
  }

  #compare(left: Piece, sign: string, right: Piece): Piece {
    const type = commonType(left, right)
    if (!type || type === 'truth') this.#fail('Values of different kinds before')
    return { type: 'truth', sql: `(${this.#as(left, type, right)} ${sign} ${this.#as(right, type, left)})` }
  }

  #sum(): Piece {
    let left = this.#product()
    for (let count = 1; ; count++) {
      if (count > longestSum) this.#fail('Too long')
      const sign = ['+', '-', '||'].find((candidate) => this.#take(candidate))
      if (!sign) return left
      const right = this.#product()
      left = sign === '||' ? this.#join(left, right) : this.#add(left, sign, right)
    }
  }

  #join(left: Piece, right: Piece): Piece {
    return { type: 'text', sql: `(${this.#asText(left)} || ${this.#asText(right)})` }
  }

  /** To a date, days are added. */
  #add(left: Piece, sign: string, right: Piece): Piece {
    if (left.type === 'date' && right.type === 'date' && sign === '-') {
      const seconds = `extract(epoch FROM ${this.#write(left)} - ${this.#write(right)})`
      return { type: 'number', sql: `(${seconds} / 86400)::float8` }
    }
    if (left.type === 'date') {
      return {
        type: 'date',
        sql: `(${this.#write(left)} ${sign} ${this.#as(right, 'number')} * interval '1 day')`,
      }
    }
    return { type: 'number', sql: `(${this.#as(left, 'number')} ${sign} ${this.#as(right, 'number')})` }
  }

  #product(): Piece {
    let left = this.#unary()
    for (let count = 1; ; count++) {
      if (count > longestSum) this.#fail('Too long')
      if (this.#take('*')) {
        left = { type: 'number', sql: `(${this.#as(left, 'number')} * ${this.#as(this.#unary(), 'number')})` }
      } else if (this.#take('/')) {
        // A record that would divide by zero doesn't match, and the others still come.
        const divisor = `nullif(${this.#as(this.#unary(), 'number')}, 0)`
        left = { type: 'number', sql: `(${this.#as(left, 'number')}::float8 / ${divisor})` }
      } else return left
    }
  }

  #unary(): Piece {
    let negative = false
    for (;;) {
      if (this.#take('-')) negative = !negative
      else if (!this.#take('+')) break
    }
    const piece = this.#operand()
    if (!negative) return piece
    if (typeof piece.literal === 'number') return { ...piece, literal: -piece.literal }
    return { type: 'number', sql: `(- ${this.#as(piece, 'number')})` }
  }

  #operand(): Piece {
    const token = this.#next
    if (this.#take('(')) return this.#nested(() => this.#disjunction())
    if (++this.#parts > longest) this.#fail('Too long')
    this.#index++
    if (token.kind === 'text') return { type: 'text', sql: '', literal: token.value }
    if (token.kind === 'number') return { type: 'number', sql: '', literal: Number(token.value) }
    if (token.kind === 'name') return this.#named(token)
    this.#index--
    return this.#fail()
  }

  /** What stands up to the closing parenthesis. */
  #nested(read: () => Piece): Piece {
    if (++this.#depth > deepest) this.#fail('Nested too deeply')
    const inner = read()
    this.#expect(')')
    this.#depth--
    return inner
  }

  #named({ value: name }: Token): Piece {
    const following = this.#next
    if ((name === 'TIMESTAMP' || name === 'DATE') && following.kind === 'text') {
      this.#index++
      return { type: 'date', sql: this.values.add(this.#value(following.value, 'date'), 'timestamp') }
    }
    if (Object.hasOwn(typesOfFunctions, name) && this.#take('(')) {
      const [takes, gives, sql] = typesOfFunctions[name]
      const argument = this.#nested(() => this.#sum())
      return { type: gives, sql: `${sql}(${this.#as(argument, takes)})` }
    }
    const field = this.#field(name)
    if (field) {
      return { type: typeOf(field), sql: quote(field.name), isWhole: /OID|Integer$/.test(field.type) }
    }
    if (name === 'CURRENT_TIMESTAMP') return { type: 'date', sql: "(now() AT TIME ZONE 'UTC')" }
    if (name === 'CURRENT_DATE') return { type: 'date', sql: "date_trunc('day', now() AT TIME ZONE 'UTC')" }
    if (name === 'NULL') return { type: 'null', sql: 'NULL' }
    this.#index--
    return this.#fail('There is no such field')
  }

  /** A name may carry those of its table before it. */
  #field(name: string): Field | undefined {
    const last = name.slice(name.lastIndexOf('.') + 1)
    return this.fields.find((field) => [name, last].includes(field.name.toUpperCase()))
  }

  #truth(piece: Piece): string {
    if (piece.type !== 'truth') this.#fail('A comparison is missing before')
    return piece.sql
  }

  #write(piece: Piece): string {
    return piece.literal === undefined ? piece.sql : this.#as(piece, piece.type)
  }

  #asText(piece: Piece): string {
    const sql = this.#write(piece)
    if (piece.type === 'truth') this.#fail('A text is expected before')
    return piece.type === 'text' ? sql : `(${sql})::text`
  }

  /** Writes a piece as the type that its surroundings want; only literals change theirs. */
  #as(piece: Piece, type: Type, other?: Piece): string {
    const { literal } = piece
    if (piece.type === 'null') return piece.sql
    if (literal === undefined) {
      if (piece.type !== type) this.#fail(`A ${type} is expected before`)
      return piece.sql
    }
    const value = this.#value(literal, type)
    return this.values.add(value, columnType({ ...piece, type, isWhole: other?.isWhole }, [value]))
  }

  /** A literal as the database takes it for a column of this type. */
  #value(literal: string | number, type: Type): string | number {
    const text = String(literal)
    if (type === 'text') return text
    if (type === 'date') {
      const time = readDate(text)
      if (time === undefined) this.#fail(`"${excerpt(text)}" is no date; before`)
      return new Date(time).toISOString().slice(0, -1)
    }
    if (type === 'id') {
      const [, id] = /^\s*\{?([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\}?\s*$/i.exec(text) ?? []
      // An id that can't be isn't there.
      return id ?? '00000000-0000-0000-0000-000000000000'
    }
    const number = text.trim() ? Number(literal) : Number.NaN
    if (type !== 'number' || !Number.isFinite(number)) this.#fail(`"${excerpt(text)}" is no number; before`)
    return number
  }
}

function excerpt(text: string): string {
  return text.length > 40 ? `${text.slice(0, 40)}…` : text
}

/** Whole numbers are compared as such, so that the table's key finds its record at once. */
function columnType({ type, isWhole }: Piece, values: unknown[]): string {
  if (type === 'date') return 'timestamp'
  if (type === 'id') return 'uuid'
  if (type !== 'number') return 'text'
  const fit = isWhole && values.every((value) => Number.isInteger(value) && Math.abs(Number(value)) < 2 ** 31)
  return fit ? 'int' : 'float8'
}

/** What two pieces are compared as; a literal follows the other one. */
function commonType(left: Piece, right: Piece): Type | undefined {
  if (left.type === right.type || right.type === 'null') return left.type
  if (left.type === 'null') return right.type
  if (right.literal !== undefined) return left.type
  if (left.literal !== undefined) return right.type
}

function typeOf({ type }: Field): Type {
  if (type === 'corvaneFieldTypeString') return 'text'
  if (type === 'corvaneFieldTypeDate') return 'date'
  return type === 'corvaneFieldTypeGlobalID' ? 'id' : 'number'
}
