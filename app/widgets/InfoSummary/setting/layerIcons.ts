import { fromJson as rendererFromJson } from 'corvane/renderers/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import { drawSymbol } from 'corvane/symbols/preview'
import symbolUtils from 'kesto/symbolUtils'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import type { SymbolData } from '../InfoSummaryConfig'
import { symbolFrom } from '../js/symbolRecords'
import type { LayerOption } from './loadLayerOptions'

/** The size of icons in pixels: in the dialog, in the table, and in the panel. */
export const sizes = { dialog: 26, table: 28, panel: 45 }
/** Larger markers are reduced to this size. */
const maxMarkerSize = 20

/** The symbols that a layer is drawn with, reduced to the size at which they are shown here. */
export function getLayerSymbols({ layer }: LayerOption): MapSymbol[] {
  const renderer = rendererFromJson(layer.renderer)
  if (!renderer) return []
  const all =
    'infos' in renderer
      ? renderer.infos.map(({ symbol }) => symbol)
      : [renderer.getSymbol({ attributes: {} })]
  return all.flatMap((symbol) => (symbol ? resize(symbol) : []))
}

/** Resizes a copy, because the map still draws the layer with the original. */
function resize(symbol: MapSymbol): MapSymbol[] {
  const copy = symbolUtils.cloneSymbol(symbol)
  if (!copy) return []
  if (symbolUtils.isPictureMarkerSymbol(copy)) {
    const scale = sizes.dialog / Math.max(copy.width, copy.height)
    copy.setWidth(copy.width * scale).setHeight(copy.height * scale)
  } else if (symbolUtils.isSimpleMarkerSymbol(copy)) copy.setSize(Math.min(copy.size, maxMarkerSize))
  return [copy]
}

/** Creates a box with the drawing of a symbol, or with the HTML of an image. */
export function drawIcon(icon: SymbolData['icon'] | MapSymbol, size: number): HTMLElement {
  const box = make('div', 'imageDataGFX')
  if (typeof icon === 'string' && icon.includes('<')) return showMarkup(box, icon)
  const symbol = icon && typeof icon === 'object' && 'toJson' in icon ? (icon as MapSymbol) : symbolFrom(icon)
  if (symbol) box.append(drawSymbol(symbol, { width: size, height: size }))
  return box
}

/** The symbol settings of a layer before the author changes them. */
export function getDefaultSymbolData(option: LayerOption): SymbolData {
  const [symbol] = getLayerSymbols(option)
  return {
    symbolType: 'LayerSymbol',
    symbol: symbol?.toJson(),
    clusteringEnabled: false,
    icon: symbol && toPlainRecord(symbol),
    iconType: 'LayerIcon',
    renderer: option.layer.renderer,
    s: symbol ? drawIcon(symbol, sizes.dialog).innerHTML : '',
    userDefinedSymbol: false,
    layerId: option.title,
  }
}

/** Converts a symbol to the form in which it will be stored. */
export function toPlainRecord(symbol: MapSymbol): Record<string, unknown> {
  return JSON.parse(JSON.stringify(symbol))
}
