const tokens =
  /\s*(?:([[\]{},:])|("(?:[^"\\\p{Cc}]|\\(?:["\\/bfnrt]|u[\da-fA-F]{4}))*")|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null)/uy

/** The line where a text stops being valid JSON, starting at 1. Browsers report it in different ways, or not at all. */
export default function lineOfJSONError(text: string): number {
  const open: string[] = []
  /** The tokens that are allowed next, by first character. "v" stands for any value, and "k" for a key. */
  let next = 'v'
  let place = 0
  while (next) {
    tokens.lastIndex = place
    const [whole, sign, name] = tokens.exec(text) ?? []
    const kind = sign ?? (name && next.includes('k') ? 'k' : 'v')
    const begins = sign === '{' || sign === '['
    if (!whole || !next.includes(begins ? 'v' : kind)) break
    place += whole.length
    if (begins) open.push(sign)
    if (sign === '}' || sign === ']') open.pop()
    const isInRecord = open.at(-1) === '{'
    if (sign === '{') next = 'k}'
    else if (sign === '[') next = 'v]'
    else if (sign === ',') next = isInRecord ? 'k' : 'v'
    else if (sign === ':') next = 'v'
    else if (kind === 'k') next = ':'
    else next = open.length ? (isInRecord ? ',}' : ',]') : ''
  }
  const [space] = /^\s*/.exec(text.slice(place))!
  return text.slice(0, place + space.length).split('\n').length
}
