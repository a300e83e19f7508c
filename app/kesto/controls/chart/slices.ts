import type { ChartData } from './ChartData'

export interface Slices {
  /** The categories that have their own slice. */
  drawnCategories: number[]
  /** The sizes of the slices. If some categories are combined, their slice is the last one. */
  sizes: number[]
}

/** More slices couldn't be seen, let alone pointed at. */
const maxSlices = 200

/** The slices of the first series, in the order of the categories. If there are too many, the smallest are combined. */
export default function slicesOf({ series, categories }: ChartData): Slices {
  const sizeOf = (index: number) => Math.abs(series[0]?.values[index] ?? 0)
  const allCategories = categories.map((_, index) => index)
  if (allCategories.length <= maxSlices)
    return { drawnCategories: allCategories, sizes: allCategories.map(sizeOf) }
  const drawnCategories = allCategories
    .toSorted((a, b) => sizeOf(b) - sizeOf(a))
    .slice(0, maxSlices)
    .sort((a, b) => a - b)
  const drawnSet = new Set(drawnCategories)
  const rest = allCategories.reduce((sum, index) => (drawnSet.has(index) ? sum : sum + sizeOf(index)), 0)
  return { drawnCategories, sizes: [...drawnCategories.map(sizeOf), rest] }
}
