import make from 'toolkit/make'
import Color from '../../Color'
import { withVisuals } from '../../layers/drawing/looks'
import type Renderer from '../../renderers/Renderer'
import { isLength, type VisualVariable } from '../../renderers/visualVariables'
import type MapSymbol from '../../symbols/MapSymbol'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import { isFill, isLine, isMarker } from '../../symbols/shapes'
import { labelled } from './rampStops'
import type { Row } from './rowsTable'
import { getDataValues } from './sizeValues'
import swatch from './swatch'

/** Neutral colors for symbols whose own colors depend on the data. */
const [dark, light] = [new Color('#6e6e6e'), new Color('#dcdcdc')]

interface SizeRenderer extends Renderer {
  symbol?: MapSymbol | null
  defaultSymbol?: MapSymbol | null
  infos?: { symbol: MapSymbol | null }[]
}

/** The symbol for a size legend, in gray if colors vary. Null for fill symbols, which have no size. */
export function getSizeSymbol(
  { symbol, infos, defaultSymbol }: SizeRenderer,
  isColoured: boolean,
): MapSymbol | null {
  const found = symbol ?? (infos ? infos[0]?.symbol : defaultSymbol)
  if (!found || isFill(found)) return null
  const shown = withVisuals(found, {})
  if (!isColoured && (infos?.length ?? 0) < 2) return shown
  shown.color = isLine(shown) ? dark : light
  if (isMarker(shown) && shown.outline) shown.outline = new SimpleLineSymbol('solid', dark, 1.5)
  return shown
}

/** Rows with symbols of different sizes, the largest at the top. */
export default function sizeRows(
  renderer: Renderer,
  sizeInfo: VisualVariable,
  { scale, opacity, isColoured }: { scale: number; opacity: number; isColoured: boolean },
): Row[] {
  const { legendOptions, minSize, maxSize } = sizeInfo
  const symbol = getSizeSymbol(renderer, isColoured)
  const custom = legendOptions?.customValues
  if (!symbol || isLength(sizeInfo)) return []
  if (!custom && (minSize == null || maxSize == null)) return []
  const values = custom ?? getDataValues(renderer, sizeInfo, scale)
  const texts = labelled(values)
  return values
    .map((value, index): Row => {
      const size = renderer.getSize(value, { sizeInfo, scale })
      const label = make('span', 'corvaneLegendSizeRampLabel', { textContent: texts[index] })
      return { symbol: swatch(size == null ? symbol : withVisuals(symbol, { size }), { opacity }), label }
    })
    .reverse()
}
