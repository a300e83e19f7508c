import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import SymbolPicker from 'kesto/controls/SymbolPicker'
import Control from 'toolkit/Control'
import { locationSymbol } from '../marks'

/** The symbol of a chosen place; null until somebody chooses one, while the usual one is shown. */
export default class LocationSymbol extends Control {
  private picker = this.own(new SymbolPicker({ symbol: locationSymbol(null) }))
  private chosen: SymbolJSON | null = null

  constructor(node: HTMLElement) {
    super({}, node)
    this.picker.placeAt(this)
    this.picker.on('change', (symbol) => {
      this.chosen = symbol.toJson() as SymbolJSON
    })
  }

  getValue(): SymbolJSON | null {
    return this.chosen
  }

  setValue(symbol: SymbolJSON | null): void {
    this.picker.showBySymbol(symbol ? fromJson(symbol) : locationSymbol(null))
    this.chosen = symbol
  }
}
