import type { ChartData, ChartPoint } from './ChartData'

const level = ['ArrowLeft', 'ArrowRight']
const upright = ['ArrowUp', 'ArrowDown']

/**
 * The value that a key leads to, or null for other keys. One pair of arrow keys moves along the categories in `stops`,
 * the other to the next series. Keys follow the drawing, which isn't mirrored in right-to-left pages.
 */
export default function nextPoint(
  key: string,
  current: ChartPoint | null,
  { kind, series }: ChartData,
  stops: number[],
): ChartPoint | null {
  const [along, across] = kind === 'bar' ? [upright, level] : [level, upright]
  const ends: Record<string, number> = { Home: 0, End: stops.length - 1 }
  if (!stops.length || !(key in ends || along.includes(key) || across.includes(key))) return null
  const from = current ? stops.indexOf(current.category) : -1
  const place = ends[key] ?? (from < 0 ? 0 : from + stepOf(key, along))
  const line = current ? current.series + stepOf(key, across) : 0
  return {
    category: stops[hold(place, stops.length)]!,
    series: hold(line, kind === 'pie' ? 1 : series.length),
  }
}

function stepOf(key: string, [back, on]: string[]): number {
  return Number(key === on) - Number(key === back)
}

function hold(place: number, count: number): number {
  return Math.min(count - 1, Math.max(0, place))
}
