/** The texts of a record by field. Words without a field are looked up in all `texts`. */
export interface Searchable {
  /** Matched as a whole. */
  exact: Record<string, string[]>
  /** Matched by the beginnings of words. `wordsOf` normalizes them. */
  texts: Record<string, string[]>
}

export interface Query {
  matches(record: Searchable): boolean
  /** How many of the query's words without a field are in a text, for ranking the results. */
  rank(text: string): number
}

type Test = (record: Searchable) => boolean
type Finder = (text: string) => boolean

/** Parts that are nested more deeply are ignored, and so are terms beyond this number. */
const deepest = 50
const mostTerms = 1000

/**
 * Parses a search text: words, `field:value`, quotes, parentheses, AND, OR, NOT, and `-`. Terms next to each other must
 * all match. Users type these texts and programs assemble them, so extra operators and missing parentheses are ignored.
 */
export default function parseQuery(text: string): Query {
  const tokens = text.match(/[()]|-(?=\S)|(?:[^\s()":]+:\s*)?"[^"]*"?|[^\s()"]+/g) ?? []
  const words: Finder[] = []
  let position = 0
  let depth = 0
  let terms = 0

  function any(): Test | null {
    const tests: Test[] = []
    do {
      const test = all()
      if (test) tests.push(test)
    } while (take(/^(OR|\|\|)$/))
    return tests.length > 1 ? (record) => tests.some((test) => test(record)) : (tests[0] ?? null)
  }

  function all(): Test | null {
    const tests: Test[] = []
    while (position < tokens.length && !/^(OR|\|\||\))$/.test(tokens[position])) {
      const test = one()
      if (test) tests.push(test)
    }
    return tests.length ? (record) => tests.every((test) => test(record)) : null
  }

  function one(): Test | null {
    if (depth === deepest) return skip()
    depth++
    const test = negatedOrNot()
    depth--
    return test
  }

  function skip(): null {
    position++
    return null
  }

  function negatedOrNot(): Test | null {
    if (take(/^(AND|&&|\+)$/)) return null
    if (take(/^(NOT|-|!)$/)) {
      const count = words.length
      const test = position < tokens.length && !/^(AND|OR|\))$/.test(tokens[position]) ? one() : null
      words.length = count
      return test && ((record) => !test(record))
    }
    if (take(/^\($/)) {
      const test = any()
      take(/^\)$/)
      return test
    }
    return term(tokens[position++])
  }

  function term(token: string): Test | null {
    const [, field = '', rest] = /^(?:([a-z]+):\s*)?(.*)$/is.exec(token)!
    let value = rest
    // Programs may leave a space after the colon.
    if (field && !value && position < tokens.length && !/^[()]$/.test(tokens[position]))
      value = tokens[position++]
    value = value.replaceAll('"', '').trim().toLowerCase()
    if (!value || ++terms > mostTerms) return null
    const hasWords = findWords(value)
    if (!field) words.push(hasWords)
    return testOf(field.toLowerCase(), hasWords, findPattern(`\n${value}\n`))
  }

  function take(pattern: RegExp): boolean {
    const found = position < tokens.length && pattern.test(tokens[position])
    if (found) position++
    return found
  }

  const tests: Test[] = []
  while (position < tokens.length) {
    const test = any()
    if (test) tests.push(test)
    // Skip a closing parenthesis without an opening one.
    take(/^\)$/)
  }
  return {
    matches: (record) => tests.every((test) => test(record)),
    rank: (text) => words.filter((hasWord) => hasWord(text)).length,
  }
}

function testOf(field: string, hasWords: Finder, isWhole: Finder): Test {
  if (!field) return ({ texts }) => Object.values(texts).some((values) => values.some(hasWords))
  return ({ exact, texts }) => {
    if (Object.hasOwn(exact, field)) return exact[field].some((text) => isWhole(`\n${text.toLowerCase()}\n`))
    return Object.hasOwn(texts, field) && texts[field].some(hasWords)
  }
}

/** Finds these words in a row in a text that `wordsOf` has normalized. The last one may be incomplete. */
function findWords(words: string): Finder {
  const hasPattern = findPattern(` ${wordsOf(words)}`)
  return (text) => hasPattern(` ${text}`)
}

/** Normalizes a text for searching: only the words, in lower case. */
export function wordsOf(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}*]+/gu, ' ')
    .trim()
}

/** Finds the parts between a pattern's asterisks, in this order. */
function findPattern(pattern: string): Finder {
  // An asterisk matches any text, even an empty one.
  const parts = pattern.split(/\*+/)
  return (text) => {
    let at = 0
    return parts.every((part) => {
      const found = text.indexOf(part, at)
      at = found + part.length
      return found >= 0
    })
  }
}
