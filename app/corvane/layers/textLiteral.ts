/** A text as it stands in a clause. Hosted services want it marked when it has other than Latin letters. */
export default function textLiteral(text: string, url: string | null): string {
  const isMarked = isHostedService(url ?? '') && containsNonLatinCharacter(text)
  return `${isMarked ? 'N' : ''}'${text.replaceAll("'", "''")}'`
}

/**
 * The condition that a field has a text in it, or begins with it, in capitals or not. Signs that stand for any others
 * in a clause are meant as they were typed.
 */
export function likeClause(field: string, text: string, url: string | null, isAnywhere = true): string {
  const hasSigns = /[%_]/.test(text)
  const plain = hasSigns ? text.replace(/[%_!]/g, '!$&') : text
  const pattern = textLiteral(`${isAnywhere ? '%' : ''}${plain.toUpperCase()}%`, url)
  return eitherApostrophe(pattern, (each) => `UPPER(${field}) LIKE ${each}${hasSigns ? " ESCAPE '!'" : ''}`)
}

/** Phones and letters write another apostrophe than keyboards, and so than most registers: a condition for both. */
export function eitherApostrophe(literal: string, write: (literal: string) => string, word = 'OR'): string {
  const plain = literal.replace(/[‘’]/g, "''")
  return plain === literal ? write(literal) : `(${write(literal)} ${word} ${write(plain)})`
}

/** Between its host and the interface, a hosted service has two segments; a path lies on the page's own host. */
export function isHostedService(url: string): boolean {
  return /^(?:\/|(?:(?:https?:)?\/\/)?[^/]+\/)(?:[^/]+\/){2}rest\/services/i.test(url)
}

export function containsNonLatinCharacter(text: string): boolean {
  return [...text].some((character) => character.codePointAt(0)! > 0xff)
}
