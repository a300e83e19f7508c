import type Color from 'corvane/Color'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import symbolUtils from '../../symbolUtils'
import type { SymbolType } from '../SymbolChooser'

/** The symbol of a value or a class: a circle for places, else one like the default symbol. */
export function makeColored(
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

/** The symbol stays as transparent as it was. */
export function recolor<S extends MapSymbol>(symbol: S, color: Color): S {
  const alpha = symbol.color?.a || 1
  symbol.setColor(color)
  symbol.color!.a = alpha
  return symbol
}

/** A marker of a size; none for other symbols. */
export function makeSized(defaultSymbol: MapSymbol | null, size: number): MapSymbol | null {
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
