import type { ChartData } from './ChartData'

export interface Slices {
  /** The categories that have their own slice. */
  shown: number[]
  /** The sizes of the slices. If some categories are combined, their slice is the last one. */
  sizes: number[]
}

/** More slices couldn't be seen, let alone pointed at. */
const most = 200

/** The slices of the first series, in the order of the categories. If there are too many, the smallest are combined. */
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
