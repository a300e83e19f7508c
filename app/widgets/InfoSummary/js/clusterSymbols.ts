import Color from 'corvane/Color'
import Font from 'corvane/symbols/Font'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import TextSymbol from 'corvane/symbols/TextSymbol'
import type { SymbolData } from '../InfoSummaryConfig'
import { getImageUrl, symbolFrom } from './symbolRecords'

/** The disc behind a cluster's icon, in the theme's color or as configured. */
export function createDiscSymbol(
  { clusterSymbol }: SymbolData,
  size: number,
  themeColor: Color,
): SimpleMarkerSymbol {
  const fill = clusterSymbol && clusterSymbol !== 'custom' ? fromJson(clusterSymbol) : null
  const { color, outline } = fill instanceof SimpleFillSymbol ? fill : { color: themeColor, outline: null }
  const discOutline = outline?.color?.a && outline.width ? outline : null
  return new SimpleMarkerSymbol('circle', size, discOutline, withOpacity(color ?? themeColor, 0.75))
}

/** The icon on a cluster's disc: the layer's own symbol, or a custom image. */
export function createIconSymbol(symbolData: SymbolData, size: number): MapSymbol | null {
  const { iconType, icon, symbol } = symbolData
  const imageUrl = getImageUrl(symbolData)
  if (imageUrl && iconType === 'CustomIcon') return new PictureMarkerSymbol(imageUrl, size - 6, size - 6)
  return (iconType === 'LayerIcon' && symbolFrom(symbol)) || symbolFrom(icon)
}

/** The number of features, at the disc's lower edge because the icon is at its center. */
export function createCountSymbol(count: number, size: number): TextSymbol {
  const symbol = new TextSymbol(String(count), new Font('12px', '', '', 'bold', 'Arial'), '#222222')
  symbol.verticalAlignment = 'middle'
  symbol.haloColor = new Color('#ffffff')
  symbol.haloSize = 2
  return symbol.setOffset(0, -size / 2)
}

export function withOpacity(color: Color, opacity: number): Color {
  return new Color([...color.toRgb(), opacity])
}
