/*
 * Builds the rows of a size legend, in which one symbol is drawn at several sizes beside the
 * values they stand for. `getSizeSymbol` chooses the symbol, the values come from the legend
 * options or else from the data range, and the renderer gives the size for each value. The result
 * is empty if there is no suitable symbol or no size range to use.
 */
import make from 'toolkit/make'
import Color from '../../Color'
import { withVisuals } from '../../layers/drawing/looks'
import type Renderer from '../../renderers/Renderer'
import { isGroundLength, type VisualVariable } from '../../renderers/visualVariables'
import type MapSymbol from '../../symbols/MapSymbol'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import { isFill, isLine, isMarker } from '../../symbols/shapes'
import createSwatch from './createSwatch'
import { createLabels } from './rampStops'
import type { Row } from './rowsTable'
import { getDataValues } from './sizeValues'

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
  hasColorRamp: boolean,
): MapSymbol | null {
  // If there are classes, the first one decides, even if it has no symbol. The default symbol is
  // then not tried.
  const baseSymbol = symbol ?? (infos ? infos[0]?.symbol : defaultSymbol)
  if (!baseSymbol || isFill(baseSymbol)) return null
  const sizeSymbol = withVisuals(baseSymbol, {})
  // With two or more classes, the color of the first one would seem to apply to all of them, so
  // gray is used as without a single color.
  if (!hasColorRamp && (infos?.length ?? 0) < 2) return sizeSymbol
  sizeSymbol.color = isLine(sizeSymbol) ? dark : light
  if (isMarker(sizeSymbol) && sizeSymbol.outline)
    sizeSymbol.outline = new SimpleLineSymbol('solid', dark, 1.5)
  return sizeSymbol
}

/** Rows with symbols of different sizes, the largest at the top. */
export default function createSizeRows(
  renderer: Renderer,
  sizeInfo: VisualVariable,
  { scale, opacity, hasColorRamp }: { scale: number; opacity: number; hasColorRamp: boolean },
): Row[] {
  const { legendOptions, minSize, maxSize } = sizeInfo
  const symbol = getSizeSymbol(renderer, hasColorRamp)
  const custom = legendOptions?.customValues
  if (!symbol || isGroundLength(sizeInfo)) return []
  // Custom values work without a size range, but values from the data need both of its ends.
  if (!custom && (minSize == null || maxSize == null)) return []
  const values = custom ?? getDataValues(renderer, sizeInfo, scale)
  const texts = createLabels(values)
  // Labels are matched by index, so the order is reversed only once the rows are complete.
  return values
    .map((value, index): Row => {
      const size = renderer.getSize(value, { sizeInfo, scale })
      const label = make('span', 'corvaneLegendSizeRampLabel', { textContent: texts[index] })
      return {
        symbol: createSwatch(size == null ? symbol : withVisuals(symbol, { size }), { opacity }),
        label,
      }
    })
    .reverse()
}
