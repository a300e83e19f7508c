import type { ChartData, ChartPoint } from './ChartData'

const horizontalKeys = ['ArrowLeft', 'ArrowRight']
const verticalKeys = ['ArrowUp', 'ArrowDown']

/**
 * The value that a key leads to, or null for other keys. One pair of arrow keys moves along `categories`, the other to
 * the next series. Keys follow the drawing, which isn't mirrored in right-to-left pages.
 */
export default function nextPoint(
  key: string,
  current: ChartPoint | null,
  { kind, series }: ChartData,
  categories: number[],
): ChartPoint | null {
  const [categoryKeys, seriesKeys] =
    kind === 'bar' ? [verticalKeys, horizontalKeys] : [horizontalKeys, verticalKeys]
  const ends: Record<string, number> = { Home: 0, End: categories.length - 1 }
  if (!categories.length || !(key in ends || categoryKeys.includes(key) || seriesKeys.includes(key)))
    return null
  const currentIndex = current ? categories.indexOf(current.category) : -1
  const index = ends[key] ?? (currentIndex < 0 ? 0 : currentIndex + getStep(key, categoryKeys))
  const seriesIndex = current ? current.series + getStep(key, seriesKeys) : 0
  return {
    category: categories[clampIndex(index, categories.length)]!,
    series: clampIndex(seriesIndex, kind === 'pie' ? 1 : series.length),
  }
}

function getStep(key: string, [previousKey, nextKey]: string[]): number {
  return Number(key === nextKey) - Number(key === previousKey)
}

function clampIndex(index: number, count: number): number {
  return Math.min(count - 1, Math.max(0, index))
}
