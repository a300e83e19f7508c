import { dotsInSwatch } from 'rules/drawing/dots'
import type Color from '../../Color'
import { substitute } from '../../lang'
import { numberText } from '../../layers/fieldText'
import jsapi from '../../nls/jsapi'
import type DotDensityRenderer from '../../renderers/DotDensityRenderer'
import { createSvg } from '../../symbols/preview'

/** The renderer's properties that a legend needs. */
type DotRenderer = Pick<DotDensityRenderer, 'dotSize' | 'dotValue' | 'legendOptions'> &
  Partial<Pick<DotDensityRenderer, 'outline' | 'backgroundColor'>>

/** The width and height of a swatch in pixels. */
const swatchSize = 30

export function getDotTitle({ dotValue, legendOptions }: DotRenderer): string {
  const unit = legendOptions?.valueUnit ?? ''
  return substitute({ value: numberText(dotValue), unit }, jsapi.widgets.legend.NLS_dotValue).trim()
}

export function createDotSwatch(renderer: DotRenderer, color: Color, opacity: number): SVGElement {
  const { dotSize, legendOptions } = renderer
  const outline = legendOptions?.outline ?? renderer.outline
  const image = createSvg('svg', { width: swatchSize, height: swatchSize, 'aria-hidden': true, opacity })
  const background = createSvg('rect', {
    width: '100%',
    height: '100%',
    fill: (legendOptions?.backgroundColor ?? renderer.backgroundColor)?.toCss(true) ?? 'none',
    stroke: outline?.color?.toCss(true) ?? 'none',
    'stroke-width': 2 * (outline?.width ?? 0),
  })
  const dots = dotsInSwatch(swatchSize, dotSize, legendOptions?.dotCoverage)
  const path = createSvg('path', {
    d: dots.map(([x, y]) => `M${x.toFixed(1)},${y.toFixed(1)}h0`).join(''),
    stroke: color.toCss(true),
    'stroke-width': dotSize,
    'stroke-linecap': 'round',
  })
  image.append(background, path)
  return image
}
