import UnreadableClause from './UnreadableClause'

export interface Token {
  /** A word can be a field's name or a keyword. A name in quotation marks is never a keyword. */
  kind: 'word' | 'name' | 'text' | 'number' | 'sign' | 'end'
  /** Without its quotation marks. */
  value: string
  position: number
}

const patterns: [Token['kind'] | 'blank', RegExp][] = [
  ['blank', /\s+/y],
  ['text', /N?'/iy],
  ['name', /"((?:[^"]|"")+)"/y],
  ['number', /(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?(?![\p{L}\d_])/iuy],
  ['word', /[\p{L}_][\p{L}\d_$.]*(?:\(\))?/uy],
  ['sign', /<>|!=|<=|>=|\|\||[=<>()+\-*/,]/y],
]

export default function readTokens(clause: string): Token[] {
  const tokens: Token[] = []
  let position = 0
  while (position < clause.length) {
    const found = match(clause, position)
    if (!found)
      throw new UnreadableClause('The clause is not valid.', [
        `Not understood: ${clause.slice(position, position + 40)}`,
      ])
    const [kind, matchedText, inner = matchedText] = found
    const quote = kind === 'text' ? "'" : '"'
    if (kind !== 'blank') tokens.push({ kind, value: inner.replaceAll(quote + quote, quote), position })
    position += matchedText.length
  }
  return [...tokens, { kind: 'end', value: '', position }]
}

function match(clause: string, position: number): [Token['kind'] | 'blank', string, string?] | undefined {
  for (const [kind, pattern] of patterns) {
    pattern.lastIndex = position
    const found = pattern.exec(clause)
    if (found)
      return kind === 'text' ? readText(clause, position, pattern.lastIndex) : [kind, found[0], found[1]]
  }
}

/** Text ends at the first quotation mark that isn't doubled. A regular expression would fail for long text. */
function readText(clause: string, position: number, start: number): ['text', string, string] | undefined {
  let end = clause.indexOf("'", start)
  while (end >= 0 && clause[end + 1] === "'") end = clause.indexOf("'", end + 2)
  return end < 0 ? undefined : ['text', clause.slice(position, end + 1), clause.slice(start, end)]
}
