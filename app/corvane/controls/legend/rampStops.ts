import Color from '../../Color'
import { numberTexts } from '../../layers/fieldText'
import numberUtils from '../../numberUtils'
import type Renderer from '../../renderers/Renderer'
import type { VisualVariable } from '../../renderers/visualVariables'

export interface RampStop {
  value?: number
  color: Color
  /** How far down the ramp, from 0 to 1. */
  offset: number
  label?: string
  /** Marked beside the ramp although it has no label. */
  isEnd?: boolean
}

/** Beside the lowest and the highest value stands that there may be more beyond. */
export const signs = { lowest: '<', highest: '>' }

/** The values of a series as texts, the first of which is the lowest. */
export function labelled(values: number[]): string[] {
  return numberTexts(values).map((text, index) => {
    if (values.length < 2) return text
    if (!index) return `${signs.lowest} ${text}`
    return index === values.length - 1 ? `${signs.highest} ${text}` : text
  })
}

/** The colours of a ramp with their values, the highest first; of a base colour, its opacities. */
export function getRampStops(
  renderer: Renderer,
  variable: VisualVariable,
  baseColor?: Color | null,
): RampStop[] {
  const { stops, colors, opacityValues } = variable
  const values = colors || opacityValues ? spread(variable) : (stops ?? []).map(({ value }) => value)
  const [first = 0, last = 0] = [values[0], values.at(-1)]
  const texts = stops?.some(({ label }) => label) ? stops.map(({ label }) => label ?? '') : labelled(values)
  return values
    .map((value, index): RampStop => {
      const color = baseColor
        ? new Color([
            ...baseColor.toRgb(),
            renderer.getOpacity(value, { opacityInfo: variable }) ?? baseColor.a,
          ])
        : (renderer.getColor(value, { colorInfo: variable }) ?? new Color([0, 0, 0, 0]))
      const offset = last === first ? 0 : 1 - (value - first) / (last - first)
      return { value, color, offset, label: texts[index] }
    })
    .reverse()
}

/** Five values from the lowest to the highest; one where these are the same. */
function spread({ minDataValue = 0, maxDataValue = 0 }: VisualVariable): number[] {
  if (minDataValue === maxDataValue) return [minDataValue]
  const values = [0, 0.25, 0.5, 0.75, 1].map((part) =>
    Number((minDataValue + part * (maxDataValue - minDataValue)).toFixed(6)),
  )
  return numberUtils.round(values)
}

/** What symbols are drawn in whose colour follows the data. */
export function middleColor(renderer: Renderer, colorInfo: VisualVariable): Color | null {
  const { stops, minDataValue = 0, maxDataValue = 0 } = colorInfo
  const value = stops ? stops[Math.floor(stops.length / 2)]?.value : (minDataValue + maxDataValue) / 2
  return value == null ? null : renderer.getColor(value, { colorInfo })
}
