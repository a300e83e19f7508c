/** Combines conditions that must all be met. Null if every record meets them. */
export default function joinConditions(...clauses: (string | null | undefined)[]): string | null {
  const conditions = clauses.filter((clause) => clause && clause !== '1=1')
  return conditions.length > 1 ? `(${conditions.join(') AND (')})` : (conditions[0] ?? null)
}
