import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import { isEqual } from '../utils/values'
import SymbolPicker from './SymbolPicker'

/** A field for a configured symbol. Until the user selects one, it shows the default symbol, and its value is null. */
export default class SymbolField extends Control {
  private picker: SymbolPicker
  private selected: SymbolJSON | null = null

  constructor(
    private defaultSymbol: MapSymbol | null,
    node: HTMLElement,
  ) {
    super({}, node)
    this.picker = this.own(new SymbolPicker({ symbol: defaultSymbol }))
    this.picker.placeAt(this)
    this.picker.on('change', (symbol) => {
      this.selected = symbol.toJson() as SymbolJSON
    })
  }

  getValue(): SymbolJSON | null {
    return this.selected
  }

  setValue(symbol: SymbolJSON | null): void {
    const displayedSymbol = symbol ? fromJson(symbol) : this.defaultSymbol
    this.picker.showBySymbol(displayedSymbol)
    this.selected = isEqual(displayedSymbol?.toJson(), this.defaultSymbol?.toJson()) ? null : symbol
  }
}
