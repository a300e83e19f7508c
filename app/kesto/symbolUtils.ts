import type CartographicLineSymbol from 'corvane/symbols/CartographicLineSymbol'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type PictureFillSymbol from 'corvane/symbols/PictureFillSymbol'
import type PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import { drawSymbol, type VectorShape } from 'corvane/symbols/preview'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import type TextSymbol from 'corvane/symbols/TextSymbol'
import make from 'toolkit/make'
import { copy, isOf } from './utils/copying'

export interface PreviewSize {
  width: number
  height: number
}

const solidLine = (color: number[], width: number) => ({
  type: 'corvaneSLS',
  style: 'corvaneSLSSolid',
  color,
  width,
})

/** The framework's default symbols, and functions that lists and choosers need for any symbol. */
const symbolUtils = {
  getDefaultMarkerSymbol: () =>
    new SimpleMarkerSymbol({
      type: 'corvaneSMS',
      style: 'corvaneSMSCircle',
      name: 'Circle',
      size: 18,
      color: [0, 0, 128, 128],
      outline: solidLine([0, 0, 128, 255], 1),
    }),

  getDefaultLineSymbol: () =>
    new SimpleLineSymbol({
      ...solidLine([79, 129, 189, 255], 3),
      tags: ['solid'],
      title: 'Blue Thin',
      name: 'Blue 1',
    }),

  getDefaultFillSymbol: () =>
    new SimpleFillSymbol({
      type: 'corvaneSFS',
      style: 'corvaneSFSSolid',
      tags: ['opaque'],
      title: 'Blue',
      name: 'Blue 6',
      color: [79, 129, 189, 255],
      outline: solidLine([54, 93, 141, 255], 1.5),
    }),

  getDefaultSymbol: (type: 'marker' | 'line' | 'fill') =>
    ({
      marker: symbolUtils.getDefaultMarkerSymbol,
      line: symbolUtils.getDefaultLineSymbol,
      fill: symbolUtils.getDefaultFillSymbol,
    })[type](),

  getHightlightMarkerSymbol: () =>
    new SimpleMarkerSymbol({
      type: 'corvaneSMS',
      style: 'corvaneSMSCircle',
      size: 18,
      angle: 0,
      xoffset: 0,
      yoffset: 0,
      color: [255, 255, 255, 128],
      outline: solidLine([0, 255, 255, 255], 1.5),
    }),

  getHightlightLineSymbol: () => new SimpleLineSymbol(solidLine([0, 255, 255, 255], 1.5)),

  getHightlightFillSymbol: () =>
    new SimpleFillSymbol({
      type: 'corvaneSFS',
      style: 'corvaneSFSSolid',
      color: [255, 255, 255, 128],
      outline: solidLine([0, 255, 255, 255], 1.5),
    }),

  cloneSymbol: <T extends MapSymbol>(symbol: T | null | undefined): T | null => copy(symbol, fromJson),
  createSymbolNode,
  _getLineShapeDesc,

  isSimpleMarkerSymbol: isOf<SimpleMarkerSymbol>('corvane.symbol.SimpleMarkerSymbol'),
  isPictureMarkerSymbol: isOf<PictureMarkerSymbol>('corvane.symbol.PictureMarkerSymbol'),
  isSimpleLineSymbol: isOf<SimpleLineSymbol>('corvane.symbol.SimpleLineSymbol'),
  isCartographicLineSymbol: isOf<CartographicLineSymbol>('corvane.symbol.CartographicLineSymbol'),
  isSimpleFillSymbol: isOf<SimpleFillSymbol>('corvane.symbol.SimpleFillSymbol'),
  isPictureFillSymbol: isOf<PictureFillSymbol>('corvane.symbol.PictureFillSymbol'),
  isTextSymbol: isOf<TextSymbol>('corvane.symbol.TextSymbol'),
}

export default symbolUtils

/** Creates a small drawing of a symbol. Returns null if that fails, or for a picture marker without a usable URL. */
function createSymbolNode(symbol: MapSymbol, size?: PreviewSize | null): HTMLElement | null {
  const { isPictureMarkerSymbol } = symbolUtils
  if (!size && isPictureMarkerSymbol(symbol) && !hasImage(symbol)) return null
  const { width, height } = size ?? previewSize(symbol)
  const shape = size ? null : (_getLineShapeDesc(symbol)?.defaultShape ?? null)
  const scale = (symbolSize: PreviewSize) =>
    symbolSize.width > width || symbolSize.height > height
      ? (Math.min(width, height) - 5) / Math.max(symbolSize.width, symbolSize.height)
      : 1
  try {
    const node = make('div')
    node.style.display = 'inline-block'
    node.append(drawSymbol(symbol, { width, height, shape, scale }))
    return node
  } catch (error) {
    console.error('A symbol could not be drawn.', error)
    return null
  }
}

/** The size of a symbol's drawing in a list. */
export function previewSize(symbol: MapSymbol): PreviewSize {
  const { isSimpleMarkerSymbol, isPictureMarkerSymbol } = symbolUtils
  const getSquareSize = (side: number) => ({ width: Math.min(side, 125), height: Math.min(side, 125) })
  if (isSimpleMarkerSymbol(symbol)) return getSquareSize(symbol.size + 12)
  if (isPictureMarkerSymbol(symbol)) return getSquareSize(Math.max(symbol.width, symbol.height))
  if (isLine(symbol)) return { width: 190, height: 20 }
  return { width: 80, height: 30 }
}

/** Lines are drawn as one long stroke. */
function _getLineShapeDesc(symbol: MapSymbol) {
  if (!isLine(symbol)) return undefined
  const defaultShape: VectorShape = { type: 'path', path: 'M -90,0 L 90,0 E' }
  return { defaultShape, fill: null, stroke: symbol.getStroke() }
}

function isLine(symbol: MapSymbol): symbol is SimpleLineSymbol {
  return symbolUtils.isSimpleLineSymbol(symbol) || symbolUtils.isCartographicLineSymbol(symbol)
}

export function hasImage({ url }: { url?: string | null }): boolean {
  return !!url && url !== 'http://' && /https?:\/\/|data:/.test(url)
}
