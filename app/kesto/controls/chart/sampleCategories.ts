import type { Series } from './ChartData'

/**
 * The categories to draw if there isn't room for all. From each group of neighbors, this is the one with the largest
 * value, so that no peak is lost.
 */
export default function sampleCategories(series: Series[], count: number, maxCount: number): number[] {
  if (count <= maxCount) return Array.from({ length: count }, (_, index) => index)
  const magnitudeOf = (index: number) => {
    let largest = -1
    for (const { values } of series) {
      const value = Math.abs(values[index] ?? 0)
      if (value > largest) largest = value
    }
    return largest
  }
  return Array.from({ length: maxCount }, (_, group) => {
    const end = Math.floor(((group + 1) * count) / maxCount)
    let peakIndex = Math.floor((group * count) / maxCount)
    let maxMagnitude = magnitudeOf(peakIndex)
    for (let index = peakIndex + 1; index < end; index++) {
      const magnitude = magnitudeOf(index)
      if (magnitude > maxMagnitude) [peakIndex, maxMagnitude] = [index, magnitude]
    }
    return peakIndex
  })
}
