import type Color from 'corvane/Color'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import symbolUtils from '../../symbolUtils'
import type { SymbolType } from '../SymbolChooser'

/** The symbol for a value or class: a circle for points, or else the default symbol in another color. */
export function makeColoredSymbol(
  type: SymbolType | null,
  color: Color,
  defaultSymbol: MapSymbol | null,
): MapSymbol | null {
  if (type === 'marker') {
    const circle = new SimpleMarkerSymbol({
      type: 'corvaneSMS',
      style: 'corvaneSMSCircle',
      name: 'Circle',
      size: 18,
      outline: { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [191, 151, 39, 255], width: 1 },
    })
    return circle.setColor(color)
  }
  const symbol = type && symbolUtils.cloneSymbol(defaultSymbol)
  return symbol ? recolor(symbol, color) : null
}

/** Keeps the transparency of the symbol. */
export function recolor<S extends MapSymbol>(symbol: S, color: Color): S {
  const alpha = symbol.color?.a || 1
  symbol.setColor(color)
  symbol.color!.a = alpha
  return symbol
}

/** A marker in this size, or null for other symbols. */
export function makeSizedMarker(defaultSymbol: MapSymbol | null, size: number): MapSymbol | null {
  const symbol = symbolUtils.cloneSymbol(defaultSymbol)
  if (symbolUtils.isPictureMarkerSymbol(symbol)) return symbol.setWidth(size).setHeight(size)
  return symbolUtils.isSimpleMarkerSymbol(symbol) ? symbol.setSize(size) : null
}

export function sizeOf(symbol: MapSymbol | null): number | null {
  if (symbolUtils.isPictureMarkerSymbol(symbol)) return symbol.width
  return symbolUtils.isSimpleMarkerSymbol(symbol) ? symbol.size : null
}

export function typeOfSymbol(symbol: MapSymbol | null | undefined): SymbolType | null {
  switch (symbol?.type) {
    case 'simplemarkersymbol':
    case 'picturemarkersymbol':
      return 'marker'
    case 'simplelinesymbol':
    case 'cartographiclinesymbol':
      return 'line'
    case 'simplefillsymbol':
    case 'picturefillsymbol':
      return 'fill'
  }
  return null
}
