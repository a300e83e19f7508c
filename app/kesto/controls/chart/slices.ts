import type { ChartData } from './ChartData'

/** What a pie shows of its values. */
export interface Slices {
  /** The categories with a slice of their own. */
  shown: number[]
  /** Their sizes; the last may be that of all others together. */
  sizes: number[]
}

/** More can't be seen, let alone pointed at. */
const most = 200

/** The slices of the first series, in the order of the categories; of very many, the small ones are one together. */
export default function slicesOf({ series, categories }: ChartData): Slices {
  const sizeOf = (index: number) => Math.abs(series[0]?.values[index] ?? 0)
  const all = categories.map((_, index) => index)
  if (all.length <= most) return { shown: all, sizes: all.map(sizeOf) }
  const shown = all
    .toSorted((a, b) => sizeOf(b) - sizeOf(a))
    .slice(0, most)
    .sort((a, b) => a - b)
  const own = new Set(shown)
  const rest = all.reduce((sum, index) => (own.has(index) ? sum : sum + sizeOf(index)), 0)
  return { shown, sizes: [...shown.map(sizeOf), rest] }
}
