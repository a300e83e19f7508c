/** Compares values as services store them: fractions may be slightly rounded, and empty texts may become null. */
export default function isSameValue(a: unknown, b: unknown): boolean {
  if (typeof a === 'number' && typeof b === 'number' && !(Number.isInteger(a) && Number.isInteger(b)))
    return Math.abs(a - b) <= 1e-6 * Math.max(Math.abs(a), Math.abs(b))
  return (a || a === 0 ? a : null) === (b || b === 0 ? b : null)
}
