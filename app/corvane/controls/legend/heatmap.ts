import { type HeatColors, heatRatios } from '../../renderers/HeatmapRenderer'
import type { RampStop } from './rampStops'

/** The colors of a heat map, the highest density first. The two ends get ticks. */
export function getHeatmapStops(colors: HeatColors): RampStop[] {
  const stops = heatRatios(colors)
  return stops
    .map(({ color, ratio }, index) => ({
      color,
      offset: 1 - ratio,
      isEnd: !index || index === stops.length - 1,
    }))
    .reverse()
}
