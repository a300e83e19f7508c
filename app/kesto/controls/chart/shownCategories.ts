import type { Series } from './ChartData'

/**
 * The categories to draw if there isn't room for all. From each group of neighbors, this is the one with the largest
 * value, so that no peak is lost.
 */
export default function shownCategories(series: Series[], count: number, most: number): number[] {
  if (count <= most) return Array.from({ length: count }, (_, index) => index)
  const size = (index: number) => {
    let largest = -1
    for (const { values } of series) {
      const value = Math.abs(values[index] ?? 0)
      if (value > largest) largest = value
    }
    return largest
  }
  return Array.from({ length: most }, (_, place) => {
    const end = Math.floor(((place + 1) * count) / most)
    let found = Math.floor((place * count) / most)
    let largest = size(found)
    for (let index = found + 1; index < end; index++) {
      const next = size(index)
      if (next > largest) [found, largest] = [index, next]
    }
    return found
  })
}
