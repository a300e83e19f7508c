/** One page of the results, as requested with `start` (from 1) and `num`. */
export default function page<T>(found: T[], parameters: Record<string, string>) {
  const start = Math.max(1, Number.parseInt(parameters.start, 10) || 1)
  const num = Math.min(100, Math.max(0, parameters.num ? Number.parseInt(parameters.num, 10) || 0 : 10))
  const results = found.slice(start - 1, start - 1 + num)
  const next = start + results.length
  return {
    query: parameters.q ?? '',
    total: found.length,
    start,
    num: results.length,
    nextStart: results.length && next <= found.length ? next : -1,
    results,
  }
}
