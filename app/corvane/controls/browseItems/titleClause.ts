/** Finds titles with words that begin like those typed; whatever else a search text could mean is left out. */
export default function titleClause(text: string): string {
  const words = text.match(/[\p{L}\p{M}\p{N}_'’]+/gu) ?? []
  return words.length ? ` ${words.map((word) => `title:${word}*`).join(' ')} ` : ''
}
