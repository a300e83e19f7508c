/** Combines conditions that must all be met. Null if every record meets them. */
export default function joinConditions(...clauses: (string | null | undefined)[]): string | null {
  const told = clauses.filter((clause) => clause && clause !== '1=1')
  return told.length > 1 ? `(${told.join(') AND (')})` : (told[0] ?? null)
}
