/** Compares values as services store them: fractions may be slightly rounded, and empty texts may become null. */
export default function isSameValue(one: unknown, other: unknown): boolean {
  if (
    typeof one === 'number' &&
    typeof other === 'number' &&
    !(Number.isInteger(one) && Number.isInteger(other))
  )
    return Math.abs(one - other) <= 1e-6 * Math.max(Math.abs(one), Math.abs(other))
  return (one || one === 0 ? one : null) === (other || other === 0 ? other : null)
}
