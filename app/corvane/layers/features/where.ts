import type { Attributes } from '../../graphic'

type Value = string | number | Date | null
/** Null where a clause can't say, as with every comparison with nothing. */
type Truth = boolean | null
type Row = (name: string) => Value

/** Reads a clause as services take it, and tells which attributes it holds for. */
export default function readWhere(clause: string): (attributes: Attributes) => boolean {
  const holds = new Clause(clause).read()
  return (attributes) => {
    const names = new Map(Object.keys(attributes).map((name) => [name.toLowerCase(), name]))
    return holds((name) => (attributes[names.get(name.toLowerCase()) ?? name] ?? null) as Value) === true
  }
}

const token =
  /\s*(?:(N?'(?:[^']|'')*')|"([^"]+)"|(\d+\.?\d*(?:e[-+]?\d+)?|\.\d+)|([\p{L}_][\p{L}\p{N}_.$]*)|(<>|!=|<=|>=|[-+*/=<>(),]))/iuy

class Clause {
  #tokens: { kind: 'text' | 'name' | 'number' | 'word' | 'sign'; text: string }[] = []
  #at = 0

  constructor(private clause: string) {
    token.lastIndex = 0
    for (let end = 0; clause.slice(end).trim(); end = token.lastIndex) {
      const found = token.exec(clause)
      if (!found) this.#fail()
      const [, text, name, number, word, sign] = found!
      const kind = text ? 'text' : name ? 'name' : number ? 'number' : word ? 'word' : 'sign'
      this.#tokens.push({ kind, text: text ?? name ?? number ?? word ?? sign! })
    }
  }

  read(): (row: Row) => Truth {
    const holds = this.#or()
    if (this.#at < this.#tokens.length) this.#fail()
    return holds
  }

  #fail(): never {
    throw new Error(`The condition "${this.clause}" can't be read.`)
  }

  /** Steps over a word or sign when it comes next. */
  #skip(text: string): boolean {
    const next = this.#tokens[this.#at]
    const isNext = !!next && /word|sign/.test(next.kind) && next.text.toUpperCase() === text
    if (isNext) this.#at++
    return isNext
  }

  #expect(text: string): void {
    if (!this.#skip(text)) this.#fail()
  }

  #or(): (row: Row) => Truth {
    const parts = [this.#and()]
    while (this.#skip('OR')) parts.push(this.#and())
    return (row) => any(parts.map((part) => part(row)))
  }

  #and(): (row: Row) => Truth {
    const parts = [this.#not()]
    while (this.#skip('AND')) parts.push(this.#not())
    return (row) => not(any(parts.map((part) => not(part(row)))))
  }

  #not(): (row: Row) => Truth {
    if (this.#skip('NOT')) {
      const part = this.#not()
      return (row) => not(part(row))
    }
    const start = this.#at
    if (this.#skip('(')) {
      // A bracket may also begin a sum.
      try {
        const part = this.#or()
        this.#expect(')')
        if (!/^([-+*/=<>]|<>|!=|<=|>=|like|in|is|between)$/i.test(this.#tokens[this.#at]?.text ?? ''))
          return part
      } catch {
        // Read below as a value.
      }
      this.#at = start
    }
    return this.#comparison()
  }

  #comparison(): (row: Row) => Truth {
    const left = this.#sum()
    if (this.#skip('IS')) {
      const isNot = this.#skip('NOT')
      this.#expect('NULL')
      return (row) => (left(row) === null) !== isNot
    }
    const isNot = this.#skip('NOT')
    const holds = this.#test(left)
    return isNot ? (row) => not(holds(row)) : holds
  }

  #test(left: (row: Row) => Value): (row: Row) => Truth {
    if (this.#skip('LIKE')) {
      const pattern = this.#sum()
      const mark = this.#skip('ESCAPE') ? this.#sum() : constant(null)
      return (row) => like(left(row), pattern(row), mark(row))
    }
    if (this.#skip('BETWEEN')) {
      const low = this.#sum()
      this.#expect('AND')
      const high = this.#sum()
      return (row) =>
        not(any([compare(left(row), low(row), (d) => d < 0), compare(left(row), high(row), (d) => d > 0)]))
    }
    if (this.#skip('IN')) {
      this.#expect('(')
      const list = [this.#sum()]
      while (this.#skip(',')) list.push(this.#sum())
      this.#expect(')')
      return (row) => any(list.map((value) => compare(left(row), value(row), (d) => d === 0)))
    }
    const sign = this.#tokens[this.#at++]?.text ?? ''
    const test = Object.hasOwn(tests, sign) ? tests[sign]! : this.#fail()
    const right = this.#sum()
    return (row) => compare(left(row), right(row), test)
  }

  #sum(): (row: Row) => Value {
    return this.#chain(['+', '-'], () => this.#chain(['*', '/'], () => this.#value()))
  }

  #chain(signs: string[], next: () => (row: Row) => Value): (row: Row) => Value {
    let result = next()
    for (;;) {
      const sign = signs.find((one) => this.#skip(one))
      if (!sign) return result
      const [left, right] = [result, next()]
      result = (row) => calculate(sign, left(row), right(row))
    }
  }

  #value(): (row: Row) => Value {
    if (this.#skip('-')) {
      const value = this.#value()
      return (row) => calculate('-', 0, value(row))
    }
    if (this.#skip('(')) {
      const value = this.#sum()
      this.#expect(')')
      return value
    }
    const { kind, text } = this.#tokens[this.#at++] ?? this.#fail()
    if (kind === 'text') return constant(textOf(text))
    if (kind === 'number') return constant(Number(text))
    if (kind === 'name') return (row) => row(text)
    if (kind === 'sign') this.#fail()
    const word = text.toUpperCase()
    if (word === 'NULL') return constant(null)
    const next = this.#tokens[this.#at]
    if ((word === 'DATE' || word === 'TIMESTAMP') && next?.kind === 'text') {
      this.#at++
      return constant(dateOf(textOf(next.text)))
    }
    if ((word === 'UPPER' || word === 'LOWER') && this.#skip('(')) {
      const value = this.#sum()
      this.#expect(')')
      const change = word === 'UPPER' ? 'toUpperCase' : 'toLowerCase'
      return (row) => {
        const given = value(row)
        return given === null ? null : String(given)[change]()
      }
    }
    return (row) => row(text)
  }
}

const tests: Record<string, (difference: number) => boolean> = {
  '=': (d) => d === 0,
  '<>': (d) => d !== 0,
  '!=': (d) => d !== 0,
  '<': (d) => d < 0,
  '<=': (d) => d <= 0,
  '>': (d) => d > 0,
  '>=': (d) => d >= 0,
}

function constant(value: Value): () => Value {
  return () => value
}

function textOf(literal: string): string {
  return literal.replace(/^N/i, '').slice(1, -1).replaceAll("''", "'")
}

/** Services mean UTC. */
function dateOf(text: string): Date {
  const [day, time = '00:00:00'] = text.trim().split(/[ T]/)
  return new Date(`${day}T${time.replace(/Z$/, '')}Z`)
}

function not(truth: Truth): Truth {
  return truth === null ? null : !truth
}

function any(truths: Truth[]): Truth {
  return truths.includes(true) ? true : truths.includes(null) ? null : false
}

function compare(a: Value, b: Value, test: (difference: number) => boolean): Truth {
  if (a === null || b === null) return null
  if (typeof a === 'string' && typeof b === 'string') return test(a < b ? -1 : a > b ? 1 : 0)
  const difference = numberOf(a) - numberOf(b)
  return Number.isNaN(difference) ? test(String(a) < String(b) ? -1 : 1) : test(difference)
}

function numberOf(value: string | number | Date): number {
  // Dates are held as milliseconds; a text beside one is a date, too.
  return typeof value === 'string' && value.includes('-') && Number.isNaN(Number(value))
    ? dateOf(value).getTime()
    : Number(value)
}

function calculate(sign: string, a: Value, b: Value): Value {
  if (a === null || b === null) return null
  const [x, y] = [Number(a), Number(b)]
  return { '+': x + y, '-': x - y, '*': x * y, '/': y ? x / y : null }[sign] ?? null
}

const wildcards: Record<string, string> = { '%': '.*', _: '.' }

/** What follows the mark is meant as it is. */
function like(value: Value, pattern: Value, mark: Value): Truth {
  if (value === null || pattern === null) return null
  let isPlain = false
  let source = ''
  for (const letter of String(pattern)) {
    if (!isPlain && letter === mark) {
      isPlain = true
      continue
    }
    source += (!isPlain && wildcards[letter]) || letter.replace(/[\\^$.*+?()[\]{}|]/, '\\$&')
    isPlain = false
  }
  return new RegExp(`^${source}$`, 'su').test(String(value))
}
