import MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import symbolUtils from '../symbolUtils'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import FillSection from './symbolChooser/FillSection'
import LineSection from './symbolChooser/LineSection'
import PointSection from './symbolChooser/PointSection'
import type Section from './symbolChooser/Section'
import TextSection, { makeDefaultText } from './symbolChooser/TextSection'
import './css/symbolChooser.css'

export type SymbolType = 'marker' | 'line' | 'fill' | 'text'

export interface SymbolChooserOptions extends WidgetOptions {
  symbol?: MapSymbol | null
  /** The type of symbol to start with if there is no `symbol`. */
  type?: SymbolType | '' | null
}

const symbolTypes = {
  marker: { Section: PointSection, makeDefault: symbolUtils.getDefaultMarkerSymbol },
  line: { Section: LineSection, makeDefault: symbolUtils.getDefaultLineSymbol },
  fill: { Section: FillSection, makeDefault: symbolUtils.getDefaultFillSymbol },
  text: { Section: TextSection, makeDefault: makeDefaultText },
}

/** The framework's editor for one symbol. It works with a copy. */
export default class SymbolChooser extends Control<{ change: MapSymbol; resize: object }> {
  declaredClass = 'kesto.controls.SymbolChooser'
  type: SymbolType | null = null
  #sections: Partial<Record<SymbolType, Section>> = {}

  constructor(options: SymbolChooserOptions = {}, node?: HTMLElement | string | null) {
    super({ baseClass: 'kesto-symbol-chooser' }, node)
    applyWidgetOptions(this, options)
    if (options.symbol) this.showBySymbol(options.symbol)
    else if (options.type) this.showByType(options.type)
  }

  get symbol(): MapSymbol | null {
    return this.section?.symbol ?? null
  }

  showBySymbol(symbol: unknown): void {
    this.reset()
    const type = typeOf(symbol)
    const copy = type && symbolUtils.cloneSymbol(symbol as MapSymbol)
    if (copy) this.show(type, copy)
  }

  showByType(type: SymbolType | '' | null | undefined): void {
    this.reset()
    if (type && symbolTypes[type]) this.show(type, symbolTypes[type].makeDefault())
  }

  getSymbol(): MapSymbol | null {
    return this.section?.buildSymbol() ?? null
  }

  reset(): void {
    this.type = null
    for (const section of Object.values(this.#sections)) {
      section.symbol = null
      section.domNode.hidden = true
    }
  }

  private get section(): Section | undefined {
    return this.type ? this.#sections[this.type] : undefined
  }

  private show(type: SymbolType, symbol: MapSymbol): void {
    this.type = type
    const section = (this.#sections[type] ??= this.addSection(new symbolTypes[type].Section()))
    section.domNode.hidden = false
    section.show(symbol)
  }

  private addSection(section: Section): Section {
    this.own(section)
    section.placeAt(this)
    section.on('change', (symbol) => this.emit('change', symbol))
    section.on('resize', () => this.emit('resize', {}))
    return section
  }
}

function typeOf(symbol: unknown): SymbolType | null {
  if (!(symbol instanceof MapSymbol)) return null
  if (symbolUtils.isSimpleMarkerSymbol(symbol) || symbolUtils.isPictureMarkerSymbol(symbol)) return 'marker'
  if (symbolUtils.isSimpleLineSymbol(symbol)) return 'line'
  if (symbolUtils.isSimpleFillSymbol(symbol)) return 'fill'
  return symbolUtils.isTextSymbol(symbol) ? 'text' : null
}
