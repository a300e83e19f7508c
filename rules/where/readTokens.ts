import UnreadableClause from './UnreadableClause'

export interface Token {
  /** A word can be a field's name or a keyword. A name in quotation marks is never a keyword. */
  kind: 'word' | 'name' | 'text' | 'number' | 'sign' | 'end'
  /** Without its quotation marks. */
  value: string
  at: number
}

const patterns: [Token['kind'] | 'blank', RegExp][] = [
  ['blank', /\s+/y],
  ['text', /N?'/iy],
  ['name', /"((?:[^"]|"")+)"/y],
  ['number', /(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?(?![\p{L}\d_])/iuy],
  ['word', /[\p{L}_][\p{L}\d_$.]*/uy],
  ['sign', /<>|!=|<=|>=|\|\||[=<>()+\-*/,]/y],
]

export default function readTokens(clause: string): Token[] {
  const tokens: Token[] = []
  let at = 0
  while (at < clause.length) {
    const found = match(clause, at)
    if (!found)
      throw new UnreadableClause('The clause is not valid.', [`Not understood: ${clause.slice(at, at + 40)}`])
    const [kind, whole, inner = whole] = found
    const mark = kind === 'text' ? "'" : '"'
    if (kind !== 'blank') tokens.push({ kind, value: inner.replaceAll(mark + mark, mark), at })
    at += whole.length
  }
  return [...tokens, { kind: 'end', value: '', at }]
}

function match(clause: string, at: number): [Token['kind'] | 'blank', string, string?] | undefined {
  for (const [kind, pattern] of patterns) {
    pattern.lastIndex = at
    const found = pattern.exec(clause)
    if (found) return kind === 'text' ? readText(clause, at, pattern.lastIndex) : [kind, found[0], found[1]]
  }
}

/** Text ends at the first quotation mark that isn't doubled. A regular expression would fail for long text. */
function readText(clause: string, at: number, start: number): ['text', string, string] | undefined {
  let end = clause.indexOf("'", start)
  while (end >= 0 && clause[end + 1] === "'") end = clause.indexOf("'", end + 2)
  return end < 0 ? undefined : ['text', clause.slice(at, end + 1), clause.slice(start, end)]
}
