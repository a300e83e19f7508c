import make from 'toolkit/make'
import type Color from '../../Color'
import jsapi from '../../nls/jsapi'
import { isPale } from './pale'
import type { RampStop } from './rampStops'
import type { Row } from './rowsTable'

/** Pixels between two labels of a ramp. */
export const gradientHeight = 24
/** The height of a ramp that only has labels at its ends. */
const plainHeight = 72

export interface RampOptions {
  /** The layer's opacity. */
  opacity: number
  hasLabels: boolean
  /** Sets a ramp of pale colors apart from the background. */
  borderColor?: Color | null
  /** Shows a checkerboard behind the colors. */
  isTransparent?: boolean
}

/** A color gradient with labels, the highest value at the top. */
export default function createRamp(stops: RampStop[], options: RampOptions): Row {
  const { opacity, hasLabels, borderColor, isTransparent } = options
  const height = hasLabels ? gradientHeight * Math.max(1, stops.length - 1) : plainHeight
  const symbol = make('div', 'corvaneLegendColorRampHolder')
  const colors = make('div', 'corvaneLegendColorRamp')
  const gradient = make('div', 'corvaneLegendGradient')
  symbol.style.blockSize = `${height}px`
  symbol.append(colors)
  colors.append(gradient)
  if (isTransparent) colors.classList.add('corvaneLegendTransparencyRamp')
  if (isVisible(borderColor)) colors.style.borderColor = borderColor.toCss(true)
  else symbol.classList.add('corvaneLegendBorderLessColorRamp')

  const positions = stops.map(({ offset }, index) =>
    hasLabels && stops.length > 1 ? index / (stops.length - 1) : offset,
  )
  gradient.style.backgroundImage = createGradient(stops, positions)
  gradient.style.opacity = String(opacity)
  for (const [index, { label, isEnd }] of stops.entries()) {
    if (!label && !isEnd) continue
    const tick = make('div', 'corvaneLegendColorRampTick')
    tick.style.insetBlockStart = `${positions[index]! * 100}%`
    symbol.append(tick)
  }

  const label = make('div', 'corvaneLegendColorRampLabels')
  label.style.blockSize = `${height + gradientHeight}px`
  const { high, low } = jsapi.widgets.legend
  for (const text of hasLabels ? stops.map((stop) => stop.label) : [high, low]) {
    label.append(make('div', 'corvaneLegendColorRampLabel', { textContent: text || '\u00a0' }))
  }
  return { symbol, label }
}

function createGradient(stops: RampStop[], positions: number[]): string {
  const colors = stops.map(({ color }, index) => `${color.toCss(true)} ${positions[index]! * 100}%`)
  // A gradient needs at least two colors.
  return `linear-gradient(${(colors.length > 1 ? colors : [colors[0], colors[0]]).join(', ')})`
}

function isVisible(color: Color | null | undefined): color is Color {
  return !!color && color.a > 0 && !isPale(color)
}
