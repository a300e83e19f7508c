/** Quotes a text for a clause. Hosted services need the prefix N if it has non-Latin characters. */
export default function textLiteral(text: string, url: string | null): string {
  const needsPrefix = isHostedService(url ?? '') && containsNonLatinCharacter(text)
  return `${needsPrefix ? 'N' : ''}'${text.replaceAll("'", "''")}'`
}

/** A condition that a field contains a text, or starts with it, ignoring case. Wildcards in it are escaped. */
export function likeClause(field: string, text: string, url: string | null, isAnywhere = true): string {
  const hasWildcards = /[%_]/.test(text)
  const plain = hasWildcards ? text.replace(/[%_!]/g, '!$&') : text
  const pattern = textLiteral(`${isAnywhere ? '%' : ''}${plain.toUpperCase()}%`, url)
  return matchApostrophes(
    pattern,
    (literal) => `UPPER(${field}) LIKE ${literal}${hasWildcards ? " ESCAPE '!'" : ''}`,
  )
}

/**
 * Phones and word processors type curly apostrophes, but most data has straight ones. This matches both. Only texts
 * change, not names in quotation marks.
 */
export function matchApostrophes(
  literal: string,
  toClause: (literal: string) => string,
  operator = 'OR',
): string {
  const plain = literal.replace(/"[^"]*"|'[^']*'/g, (part) =>
    part.startsWith('"') ? part : part.replace(/[‘’]/g, "''"),
  )
  return plain === literal ? toClause(literal) : `(${toClause(literal)} ${operator} ${toClause(plain)})`
}

/** Hosted services have two path segments before "rest/services". A URL that starts with "/" has no host. */
export function isHostedService(url: string): boolean {
  return /^(?:\/|(?:(?:https?:)?\/\/)?[^/]+\/)(?:[^/]+\/){2}rest\/services/i.test(url)
}

export function containsNonLatinCharacter(text: string): boolean {
  return [...text].some((character) => character.codePointAt(0)! > 0xff)
}
