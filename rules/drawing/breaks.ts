export type Method = 'natural-breaks' | 'equal-interval' | 'quantile' | 'standard-deviation'

/**
 * The upper ends of the ranges, in ascending order. The last one is the greatest value. Equal values are never in
 * different ranges, so there may be fewer ranges than requested.
 */
export function breaksOf(sorted: number[], method: Method, count: number, interval = 1): number[] {
  if (!sorted.length) return []
  const [first, last] = [sorted[0]!, sorted.at(-1)!]
  const breaks = compute[method](sorted, count, interval).filter((end) => end >= first && end < last)
  return [...new Set([...breaks, last])].sort((a, b) => a - b)
}

/** A range's label, without rounding errors. */
export function labelOf(...ends: [from: number, to: number]): string {
  return ends.map((end) => (Math.abs(end) < 1e15 ? Number(end.toPrecision(12)) : end)).join(' - ')
}

const compute: Record<Method, (sorted: number[], count: number, interval: number) => number[]> = {
  'equal-interval': (sorted, count) => {
    const [first, last] = [sorted[0]!, sorted.at(-1)!]
    return innerIndexes(count).map((index) => first + ((last - first) * index) / count)
  },
  quantile: (sorted, count) =>
    innerIndexes(count).map((index) => sorted[Math.ceil((sorted.length * index) / count) - 1] ?? sorted[0]!),
  'standard-deviation': (sorted, _, interval) => {
    const mean = sorted.reduce((sum, value) => sum + value, 0) / sorted.length
    const deviation = Math.sqrt(sorted.reduce((sum, value) => sum + (value - mean) ** 2, 0) / sorted.length)
    const ends: number[] = []
    // More than three deviations from the mean, a range would contain hardly any values.
    for (let step = 0.5; deviation && step * interval <= 3; step++) {
      ends.push(mean - step * interval * deviation, mean + step * interval * deviation)
    }
    return ends
  },
  'natural-breaks': naturalBreaks,
}

function innerIndexes(count: number): number[] {
  return Array.from({ length: count - 1 }, (_, index) => index + 1)
}

const maxValues = 1000

/**
 * The ranges whose values differ least from their range's mean. The time for the exact search grows with the square of
 * the number of values, so long lists are sampled evenly.
 */
function naturalBreaks(sorted: number[], count: number): number[] {
  const step = Math.max(1, (sorted.length - 1) / (maxValues - 1))
  const length = Math.min(sorted.length, maxValues)
  const values = Array.from({ length }, (_, index) => sorted[Math.round(index * step)]!)
  const classCount = Math.min(count, new Set(values).size)
  const median = values[values.length >> 1]!
  const sums = [0]
  const squares = [0]
  for (const value of values) {
    // Subtract the median: squares of large numbers would lose digits.
    const shifted = value - median
    sums.push(sums.at(-1)! + shifted)
    squares.push(squares.at(-1)! + shifted ** 2)
  }
  const spread = (from: number, to: number) =>
    squares[to]! - squares[from]! - (sums[to]! - sums[from]!) ** 2 / (to - from)

  let costs = values.map((_, index) => spread(0, index + 1))
  const starts: number[][] = []
  for (let level = 1; level < classCount; level++) {
    const next: number[] = []
    const bestStarts: number[] = []
    for (let end = 0; end < values.length; end++) {
      next[end] = Number.POSITIVE_INFINITY
      for (let start = level; start <= end; start++) {
        const cost = costs[start - 1]! + spread(start, end + 1)
        if (cost < next[end]!) [next[end], bestStarts[end]] = [cost, start]
      }
    }
    costs = next
    starts.push(bestStarts)
  }
  const ends: number[] = []
  let end = values.length - 1
  for (const bestStarts of starts.reverse()) {
    end = (bestStarts[end] ?? 1) - 1
    ends.unshift(values[Math.max(0, end)]!)
  }
  return ends
}
