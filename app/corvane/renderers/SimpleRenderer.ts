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

  constructor(value: MapSymbol | RendererJSON | null) {
    super()
    if (!value || value instanceof MapSymbol) {
      this.symbol = value
      return
    }
    this.symbol = fromJson(value.symbol as SymbolJSON)
    this.label = String(value.label ?? '')
    this.description = String(value.description ?? '')
    this.readCommon(value)
  }

  getSymbol(): MapSymbol | null {
    return this.symbol
  }

  toJson(): RendererJSON {
    const { type, label, description } = this
    return { type, label, description, symbol: symbolJson(this.symbol), ...this.commonJson() }
  }
}
