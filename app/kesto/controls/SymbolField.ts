import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import { isEqual } from '../utils/values'
import SymbolPicker from './SymbolPicker'

/** A configured symbol. It is null until the user selects one, and the default symbol is shown. */
export default class SymbolField extends Control {
  private picker: SymbolPicker
  private chosen: SymbolJSON | null = null

  constructor(
    private usual: MapSymbol | null,
    node: HTMLElement,
  ) {
    super({}, node)
    this.picker = this.own(new SymbolPicker({ symbol: usual }))
    this.picker.placeAt(this)
    this.picker.on('change', (symbol) => {
      this.chosen = symbol.toJson() as SymbolJSON
    })
  }

  getValue(): SymbolJSON | null {
    return this.chosen
  }

  setValue(symbol: SymbolJSON | null): void {
    const shown = symbol ? fromJson(symbol) : this.usual
    this.picker.showBySymbol(shown)
    this.chosen = isEqual(shown?.toJson(), this.usual?.toJson()) ? null : symbol
  }
}
