/*
 * Gives features the same symbol whatever their attributes are. Only the JSON form also brings a
 * label, a description and the settings that `readCommon` takes over and `commonJson` writes back.
 */
import { fromJson } from '../symbols/jsonUtils'
import MapSymbol, { type SymbolJSON } from '../symbols/MapSymbol'
import Renderer, { type RendererJSON, symbolJson } from './Renderer'

/** One symbol for all features. */
export default class SimpleRenderer extends Renderer {
  readonly declaredClass = 'corvane.renderer.SimpleRenderer'
  readonly type = 'simple'
  symbol: MapSymbol | null = null
  label = ''
  description = ''

  constructor(symbolOrJson: MapSymbol | RendererJSON | null) {
    super()
    // Null takes this path too, so `getSymbol` can return null.
    if (!symbolOrJson || symbolOrJson instanceof MapSymbol) {
      this.symbol = symbolOrJson
      return
    }
    this.symbol = fromJson(symbolOrJson.symbol as SymbolJSON)
    // The fallback comes before the conversion, because `String` would turn a missing label into
    // the text "undefined".
    this.label = String(symbolOrJson.label ?? '')
    this.description = String(symbolOrJson.description ?? '')
    this.readCommon(symbolOrJson)
  }

  getSymbol(): MapSymbol | null {
    return this.symbol
  }

  toJson(): RendererJSON {
    const { type, label, description } = this
    return { type, label, description, symbol: symbolJson(this.symbol), ...this.commonJson() }
  }
}
