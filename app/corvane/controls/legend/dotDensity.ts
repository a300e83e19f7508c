import type Color from '../../Color'
import { substitute } from '../../lang'
import { numberText } from '../../layers/fieldText'
import jsapi from '../../nls/jsapi'
import type DotDensityRenderer from '../../renderers/DotDensityRenderer'
import { svg } from '../../symbols/preview'

/** What a legend reads of the renderer. */
type Dots = Pick<DotDensityRenderer, 'dotSize' | 'dotValue' | 'legendOptions'> &
  Partial<Pick<DotDensityRenderer, 'outline' | 'backgroundColor'>>

/** Pixels of a swatch's side, and the percentage of it that dots cover. */
const [swatchSize, coverage] = [30, 50]

export function dotCount({ dotSize, legendOptions }: Dots, size = swatchSize): number {
  const part = (legendOptions?.dotCoverage ?? coverage) / 100
  return Math.round((size * size * part) / dotSize ** 2)
}

export function dotTitle({ dotValue, legendOptions }: Dots): string {
  const unit = legendOptions?.valueUnit ?? ''
  return substitute({ value: numberText(dotValue), unit }, jsapi.widgets.legend.NLS_dotValue).trim()
}

/** A piece of ground with dots of one colour. */
export function dotSwatch(renderer: Dots, color: Color, opacity: number): SVGElement {
  const { dotSize, legendOptions } = renderer
  const outline = legendOptions?.outline ?? renderer.outline
  const picture = svg('svg', { width: swatchSize, height: swatchSize, 'aria-hidden': true, opacity })
  const ground = svg('rect', {
    width: '100%',
    height: '100%',
    fill: (legendOptions?.backgroundColor ?? renderer.backgroundColor)?.toCss(true) ?? 'none',
    stroke: outline?.color?.toCss(true) ?? 'none',
    'stroke-width': 2 * (outline?.width ?? 0),
  })
  const dots = Array.from({ length: dotCount(renderer) }, (_, index) => {
    // Scattered, and the same at every drawing.
    const [x, y] = [(index * 0.7548776662) % 1, (index * 0.5698402909) % 1]
    const place = (part: number) => (dotSize / 2 + part * (swatchSize - dotSize)).toFixed(1)
    return `M${place(x)},${place(y)}h0`
  })
  const path = svg('path', {
    d: dots.join(''),
    stroke: color.toCss(true),
    'stroke-width': dotSize,
    'stroke-linecap': 'round',
  })
  picture.append(ground, path)
  return picture
}
