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
type Matcher = (text: string) => boolean

/** Parts that are nested more deeply than `maxDepth` are ignored, and so are terms after the first `maxTerms`. */
const maxDepth = 50
const maxTerms = 1000

/**
 * Parses a search text: words, `field:value`, quotes, parentheses, AND, OR, NOT, and `-`. Terms next to each other must
 * all match. Users type these texts and programs assemble them, so extra operators and missing parentheses are ignored.
 */
export default function parseQuery(text: string): Query {
  const tokens = text.match(/[()]|-(?=\S)|(?:[^\s()":]+:\s*)?"[^"]*"?|[^\s()"]+/g) ?? []
  const wordMatchers: Matcher[] = []
  let position = 0
  let depth = 0
  let termCount = 0

  function parseOr(): Test | null {
    const tests: Test[] = []
    do {
      const test = parseAnd()
      if (test) tests.push(test)
    } while (accept(/^(OR|\|\|)$/))
    return tests.length > 1 ? (record) => tests.some((test) => test(record)) : (tests[0] ?? null)
  }

  function parseAnd(): Test | null {
    const tests: Test[] = []
    while (position < tokens.length && !/^(OR|\|\||\))$/.test(tokens[position])) {
      const test = parseNested()
      if (test) tests.push(test)
    }
    return tests.length ? (record) => tests.every((test) => test(record)) : null
  }

  function parseNested(): Test | null {
    if (depth === maxDepth) return skipToken()
    depth++
    const test = parseFactor()
    depth--
    return test
  }

  function skipToken(): null {
    position++
    return null
  }

  function parseFactor(): Test | null {
    if (accept(/^(AND|&&|\+)$/)) return null
    if (accept(/^(NOT|-|!)$/)) {
      const count = wordMatchers.length
      const test = position < tokens.length && !/^(AND|OR|\))$/.test(tokens[position]) ? parseNested() : null
      wordMatchers.length = count
      return test && ((record) => !test(record))
    }
    if (accept(/^\($/)) {
      const test = parseOr()
      accept(/^\)$/)
      return test
    }
    return parseTerm(tokens[position++])
  }

  function parseTerm(token: string): Test | null {
    const [, field = '', rest] = /^(?:([a-z]+):\s*)?(.*)$/is.exec(token)!
    let value = rest
    // Programs may leave a space after the colon.
    if (field && !value && position < tokens.length && !/^[()]$/.test(tokens[position]))
      value = tokens[position++]
    value = value.replaceAll('"', '').trim().toLowerCase()
    if (!value || ++termCount > maxTerms) return null
    const hasWords = createWordMatcher(value)
    if (!field) wordMatchers.push(hasWords)
    return createTest(field.toLowerCase(), hasWords, createPatternMatcher(`\n${value}\n`))
  }

  function accept(pattern: RegExp): boolean {
    const isMatch = position < tokens.length && pattern.test(tokens[position])
    if (isMatch) position++
    return isMatch
  }

  const tests: Test[] = []
  while (position < tokens.length) {
    const test = parseOr()
    if (test) tests.push(test)
    // Skip a closing parenthesis without an opening one.
    accept(/^\)$/)
  }
  return {
    matches: (record) => tests.every((test) => test(record)),
    rank: (text) => wordMatchers.filter((hasWord) => hasWord(text)).length,
  }
}

function createTest(field: string, hasWords: Matcher, matchesPattern: Matcher): Test {
  if (!field) return ({ texts }) => Object.values(texts).some((values) => values.some(hasWords))
  return ({ exact, texts }) => {
    if (Object.hasOwn(exact, field))
      return exact[field].some((text) => matchesPattern(`\n${text.toLowerCase()}\n`))
    return Object.hasOwn(texts, field) && texts[field].some(hasWords)
  }
}

/** Finds these words in a row in a text that `wordsOf` has normalized. The last one may be incomplete. */
function createWordMatcher(words: string): Matcher {
  const hasPattern = createPatternMatcher(` ${wordsOf(words)}`)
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
function createPatternMatcher(pattern: string): Matcher {
  // An asterisk matches any text, even an empty one.
  const parts = pattern.split(/\*+/)
  return (text) => {
    let start = 0
    return parts.every((part) => {
      const index = text.indexOf(part, start)
      start = index + part.length
      return index >= 0
    })
  }
}
