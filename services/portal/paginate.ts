/** One page of the results, as requested with `start` (from 1) and `num`. */
export default function paginate<T>(items: T[], parameters: Record<string, string>) {
  const start = Math.max(1, Number.parseInt(parameters.start, 10) || 1)
  const num = Math.min(100, Math.max(0, parameters.num ? Number.parseInt(parameters.num, 10) || 0 : 10))
  const results = items.slice(start - 1, start - 1 + num)
  const next = start + results.length
  return {
    query: parameters.q ?? '',
    total: items.length,
    start,
    num: results.length,
    nextStart: results.length && next <= items.length ? next : -1,
    results,
  }
}
