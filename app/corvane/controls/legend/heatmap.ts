import type Color from '../../Color'
import type { RampStop } from './rampStops'

/** What a legend reads of a renderer that draws how dense points lie. */
export interface HeatmapRenderer {
  type: 'heatmap'
  field?: string
  colorStops?: { ratio?: number; value?: number; color: Color }[]
  colors?: Color[]
}

/** The colours from the densest place down; the two ends are marked. */
export function getHeatmapStops({ colorStops = [], colors = [] }: Omit<HeatmapRenderer, 'type'>): RampStop[] {
  const stops = colorStops.length
    ? byRatio(colorStops)
    : colors.map((color, index) => ({ color, ratio: part(index, 0, colors.length - 1) }))
  return stops
    .map(({ color, ratio }, index) => ({
      color,
      offset: 1 - ratio,
      isEnd: !index || index === stops.length - 1,
    }))
    .reverse()
}

function byRatio(stops: NonNullable<HeatmapRenderer['colorStops']>): { color: Color; ratio: number }[] {
  const [first, last] = [stops[0]!, stops.at(-1)!]
  if (first.ratio == null)
    return stops.map(({ value = 0, color }) => ({
      color,
      ratio: part(value, first.value ?? 0, last.value ?? 0),
    }))
  const known = stops.map(({ ratio = 0, color }) => ({ color, ratio }))
  return last.ratio === 1 ? known : [...known, { color: last.color, ratio: 1 }]
}

function part(value: number, first: number, last: number): number {
  return last === first ? 0 : (value - first) / (last - first)
}
