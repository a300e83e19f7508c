const tokens =
  /\s*(?:([[\]{},:])|("(?:[^"\\\p{Cc}]|\\(?:["\\/bfnrt]|u[\da-fA-F]{4}))*")|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null)/uy

/** The line where a text stops being valid JSON, starting at 1. Browsers report it in different ways, or not at all. */
export default function lineOfJSONError(text: string): number {
  const openBrackets: string[] = []
  /** The tokens that are allowed next, by first character. "v" stands for any value, and "k" for a key. */
  let allowedTokens = 'v'
  let position = 0
  while (allowedTokens) {
    tokens.lastIndex = position
    const [token, punctuator, string] = tokens.exec(text) ?? []
    const kind = punctuator ?? (string && allowedTokens.includes('k') ? 'k' : 'v')
    const isOpening = punctuator === '{' || punctuator === '['
    if (!token || !allowedTokens.includes(isOpening ? 'v' : kind)) break
    position += token.length
    if (isOpening) openBrackets.push(punctuator)
    if (punctuator === '}' || punctuator === ']') openBrackets.pop()
    const isInObject = openBrackets.at(-1) === '{'
    if (punctuator === '{') allowedTokens = 'k}'
    else if (punctuator === '[') allowedTokens = 'v]'
    else if (punctuator === ',') allowedTokens = isInObject ? 'k' : 'v'
    else if (punctuator === ':') allowedTokens = 'v'
    else if (kind === 'k') allowedTokens = ':'
    else allowedTokens = openBrackets.length ? (isInObject ? ',}' : ',]') : ''
  }
  const [space] = /^\s*/.exec(text.slice(position))!
  return text.slice(0, position + space.length).split('\n').length
}
