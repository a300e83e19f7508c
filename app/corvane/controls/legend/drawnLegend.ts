import type { LegendEntry, ServiceLegend } from '../../layers/serviceLegend'
import jsapi from '../../nls/jsapi'
import readDescription from '../../readDescription'
import { fromJson } from '../../renderers/jsonUtils'
import type { RendererJSON } from '../../renderers/Renderer'
import type MapSymbol from '../../symbols/MapSymbol'
import { appendPath } from '../../urlUtils'
import classRows from './classRows'
import swatch from './swatch'

interface Description {
  id: number
  drawingInfo?: { renderer?: RendererJSON }
}

/** Creates a legend for a service that doesn't provide one, from the renderers in its layers' descriptions. */
export default async function drawnLegend(url: string): Promise<ServiceLegend[]> {
  const { layers = [] } = await readDescription<{ layers?: Description[] }>(appendPath(url, 'layers'))
  return layers.map(({ id, drawingInfo }) => ({ layerId: id, legend: entriesOf(drawingInfo?.renderer) }))
}

function entriesOf(json?: RendererJSON): LegendEntry[] {
  const renderer = fromJson(json)
  if (renderer?.type !== 'simple' && renderer?.type !== 'uniqueValue' && renderer?.type !== 'classBreaks')
    return []
  const draw = (symbol: MapSymbol | null) => symbol && swatch(symbol)
  const rows = classRows(renderer, {}, draw)
  const { defaultSymbol, defaultLabel } = renderer as { defaultSymbol?: MapSymbol; defaultLabel?: string }
  if (defaultSymbol)
    rows.push({ symbol: draw(defaultSymbol), label: defaultLabel || jsapi.widgets.legend.NLS_otherValues })
  return rows.flatMap(({ symbol, label }) =>
    symbol ? [entryOf(symbol as SVGSVGElement, String(label ?? ''))] : [],
  )
}

function entryOf(picture: SVGSVGElement, label: string): LegendEntry {
  const [width, height] = ['width', 'height'].map((name) => Number(picture.getAttribute(name)))
  // An SVG in an `<img>` can't load other images, so use the symbol's own image directly.
  const own = picture.querySelector('image')?.getAttribute('href')
  const url =
    own ?? `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(picture))}`
  return { label, url, width, height }
}
