import type DashboardResult from 'corvane/tasks/vettra/DashboardResult'

export interface ChartEntry {
  value: string | number
  count: number
  /** Whether this entry combines all values that don't fit on this page. */
  isOther?: boolean
}

/**
 * Returns the entries of a page, with the most frequent values first. The last entry combines the remaining values, and
 * leads to the next page. If all values fit on the first page, they keep the result's order.
 */
export default function getChartPage(
  result: DashboardResult,
  pageSize: number,
  pageIndex: number,
): ChartEntry[] {
  const { fieldValues } = result
  if (!pageIndex && fieldValues.length <= pageSize)
    return fieldValues.map((value, index) => ({ value, count: result.counts[index] ?? 0 }))
  const counts = new Map<string, ChartEntry>()
  for (const value of fieldValues)
    if (!counts.has(String(value))) counts.set(String(value), { value, count: result.getCount(value) })
  const isInteger = ({ value }: ChartEntry) => /^(0|[1-9]\d*)$/.test(String(value))
  const sorted = [...counts.values()].sort(
    (a, b) =>
      b.count - a.count ||
      // If counts are equal, whole numbers come first, in ascending order, and the others keep their order.
      Number(isInteger(b)) - Number(isInteger(a)) ||
      (isInteger(a) ? Number(a.value) - Number(b.value) : 0),
  )
  const start = pageIndex * pageSize
  const others = sorted.slice(start + pageSize)
  const page = sorted.slice(start, start + pageSize)
  if (!others.length) return page
  return [...page, { value: '', count: others.reduce((sum, { count }) => sum + count, 0), isOther: true }]
}
