import Color, { type ColorValue } from '../Color'

export type SymbolKind =
  | 'simplemarkersymbol'
  | 'picturemarkersymbol'
  | 'simplelinesymbol'
  | 'cartographiclinesymbol'
  | 'simplefillsymbol'
  | 'picturefillsymbol'
  | 'textsymbol'

export default abstract class MapSymbol {
  abstract readonly declaredClass: string
  abstract readonly type: SymbolKind
  color: Color | null = null

  setColor(color: ColorValue | null): this {
    this.color = color ? new Color(color) : null
    return this
  }

  abstract toJson(): SymbolJSON
}

/** A symbol as services store it. `type` is "corvaneSMS", "corvaneSLS", "corvaneSFS", "corvanePMS", ... */
export interface SymbolJSON {
  type: string
  [key: string]: unknown
}
