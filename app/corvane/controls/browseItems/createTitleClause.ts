/** Searches for titles with words that begin like the typed ones. Search operators in the text are ignored. */
export default function createTitleClause(text: string): string {
  const words = text.match(/[\p{L}\p{M}\p{N}_'’]+/gu) ?? []
  return words.length ? ` ${words.map((word) => `title:${word}*`).join(' ')} ` : ''
}
