/** Quotes a text for a clause. Hosted services need the prefix N if it has non-Latin characters. */
export default function textLiteral(text: string, url: string | null): string {
  const isMarked = isHostedService(url ?? '') && containsNonLatinCharacter(text)
  return `${isMarked ? 'N' : ''}'${text.replaceAll("'", "''")}'`
}

/** A condition that a field contains a text, or starts with it, ignoring case. Wildcards in it are escaped. */
export function likeClause(field: string, text: string, url: string | null, isAnywhere = true): string {
  const hasSigns = /[%_]/.test(text)
  const plain = hasSigns ? text.replace(/[%_!]/g, '!$&') : text
  const pattern = textLiteral(`${isAnywhere ? '%' : ''}${plain.toUpperCase()}%`, url)
  return eitherApostrophe(pattern, (each) => `UPPER(${field}) LIKE ${each}${hasSigns ? " ESCAPE '!'" : ''}`)
}

/** Phones and word processors type curly apostrophes, but most data has straight ones. This matches both. */
export function eitherApostrophe(literal: string, write: (literal: string) => string, word = 'OR'): string {
  const plain = literal.replace(/[‘’]/g, "''")
  return plain === literal ? write(literal) : `(${write(literal)} ${word} ${write(plain)})`
}

/** Hosted services have two path segments before "rest/services". A URL that starts with "/" has no host. */
export function isHostedService(url: string): boolean {
  return /^(?:\/|(?:(?:https?:)?\/\/)?[^/]+\/)(?:[^/]+\/){2}rest\/services/i.test(url)
}

export function containsNonLatinCharacter(text: string): boolean {
  return [...text].some((character) => character.codePointAt(0)! > 0xff)
}
