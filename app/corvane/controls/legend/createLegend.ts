/*
 * Derives legend entries from a service's layer descriptions. Each layer's renderer JSON becomes a
 * renderer, createClassRows turns that into rows with SVG swatches, and each swatch is converted
 * to an image URL with a label and size. The result has one item per described layer, in the same
 * order, even if its list of entries is empty.
 */
import type { LegendEntry, ServiceLegend } from '../../layers/serviceLegend'
import jsapi from '../../nls/jsapi'
import readDescription from '../../readDescription'
import { fromJson } from '../../renderers/jsonUtils'
import type { RendererJSON } from '../../renderers/Renderer'
import type MapSymbol from '../../symbols/MapSymbol'
import { appendPath } from '../../urlUtils'
import createClassRows from './createClassRows'
import createSwatch from './createSwatch'

interface Description {
  id: number
  drawingInfo?: { renderer?: RendererJSON }
}

/** Creates a legend for a service that doesn't provide one, from the renderers in its layers' descriptions. */
export default async function createLegend(url: string): Promise<ServiceLegend[]> {
  const { layers = [] } = await readDescription<{ layers?: Description[] }>(appendPath(url, 'layers'))
  return layers.map(({ id, drawingInfo }) => ({ layerId: id, legend: createEntries(drawingInfo?.renderer) }))
}

function createEntries(json?: RendererJSON): LegendEntry[] {
  const renderer = fromJson(json)
  // A missing renderer ends up here too, as do types that createClassRows can't handle.
  if (renderer?.type !== 'simple' && renderer?.type !== 'uniqueValue' && renderer?.type !== 'classBreaks')
    return []
  const draw = (symbol: MapSymbol | null) => symbol && createSwatch(symbol)
  // The empty layer has no isEditable method, so no editing templates are looked up.
  const rows = createClassRows(renderer, {}, draw)
  const { defaultSymbol, defaultLabel } = renderer as { defaultSymbol?: MapSymbol; defaultLabel?: string }
  if (defaultSymbol)
    rows.push({ symbol: draw(defaultSymbol), label: defaultLabel || jsapi.widgets.legend.NLS_otherValues })
  // Rows whose symbol couldn't be drawn are left out, label included.
  return rows.flatMap(({ symbol, label }) =>
    symbol ? [createEntry(symbol as SVGSVGElement, String(label ?? ''))] : [],
  )
}

function createEntry(image: SVGSVGElement, label: string): LegendEntry {
  // Read from the attributes, which works without the SVG being laid out on the page. A missing
  // attribute gives 0.
  const [width, height] = ['width', 'height'].map((name) => Number(image.getAttribute(name)))
  // An SVG in an `<img>` can't load other images, so use the symbol's own image directly.
  const imageUrl = image.querySelector('image')?.getAttribute('href')
  // Encoding is needed because a raw "#", as in a color, would start the URL's fragment and cut
  // off the image; it becomes "%23".
  const url =
    imageUrl ?? `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(image))}`
  return { label, url, width, height }
}
