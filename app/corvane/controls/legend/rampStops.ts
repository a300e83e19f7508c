import Color from '../../Color'
import { numberTexts } from '../../layers/fieldText'
import numberUtils from '../../numberUtils'
import type Renderer from '../../renderers/Renderer'
import type { VisualVariable } from '../../renderers/visualVariables'

export interface RampStop {
  value?: number
  color: Color
  /** The position on the ramp, from 0 at the top to 1. */
  offset: number
  label?: string
  /** Adds a tick even without a label. */
  isEnd?: boolean
}

/** Signs before the lowest and the highest value, because the data may go beyond them. */
export const signs = { lowest: '<', highest: '>' }

/** Labels for values in ascending order. */
export function createLabels(values: number[]): string[] {
  return numberTexts(values).map((text, index) => {
    if (values.length < 2) return text
    if (!index) return `${signs.lowest} ${text}`
    return index === values.length - 1 ? `${signs.highest} ${text}` : text
  })
}

/** The stops of a ramp, the highest value first. With `baseColor`, they show opacities of that color. */
export function getRampStops(
  renderer: Renderer,
  variable: VisualVariable,
  baseColor?: Color | null,
): RampStop[] {
  const { stops, colors, opacityValues } = variable
  const values = colors || opacityValues ? getEvenValues(variable) : (stops ?? []).map(({ value }) => value)
  const [first = 0, last = 0] = [values[0], values.at(-1)]
  const texts = stops?.some(({ label }) => label)
    ? stops.map(({ label }) => label ?? '')
    : createLabels(values)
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

/** Five evenly spaced values from the lowest to the highest, or only one if these are equal. */
function getEvenValues({ minDataValue = 0, maxDataValue = 0 }: VisualVariable): number[] {
  if (minDataValue === maxDataValue) return [minDataValue]
  const values = [0, 0.25, 0.5, 0.75, 1].map((fraction) =>
    Number((minDataValue + fraction * (maxDataValue - minDataValue)).toFixed(6)),
  )
  return numberUtils.round(values)
}

/** The color of the middle value, for legend symbols whose color depends on the data. */
export function getMiddleColor(renderer: Renderer, colorInfo: VisualVariable): Color | null {
  const { stops, minDataValue = 0, maxDataValue = 0 } = colorInfo
  const value = stops ? stops[Math.floor(stops.length / 2)]?.value : (minDataValue + maxDataValue) / 2
  return value == null ? null : renderer.getColor(value, { colorInfo })
}
