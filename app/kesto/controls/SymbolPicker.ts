import type MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import symbolUtils from '../symbolUtils'
import { applyWidgetOptions } from '../utils/widgetOptions'
import SymbolChooser, { type SymbolChooserOptions, type SymbolType } from './SymbolChooser'
import TooltipDialog from './TooltipDialog'
import './css/symbolPicker.css'

/** A button that shows a symbol and opens an editor for it. */
export default class SymbolPicker extends Control<{ change: MapSymbol }> {
  declaredClass = 'kesto.controls.SymbolPicker'
  symbol: MapSymbol | null
  type: SymbolType | '' | null
  symbolChooser: SymbolChooser
  tooltipDialog: TooltipDialog

  constructor(options: SymbolChooserOptions = {}, node?: HTMLElement | string | null) {
    super({ template: '<button type="button"></button>', baseClass: 'kesto-symbol-picker' }, node)
    applyWidgetOptions(this, options)
    const { symbol = null, type = null } = options
    this.symbol = symbol
    this.type = type
    const label = kestoNls.symbolChooser.chooseSymbol
    Object.assign(this.domNode, { ariaLabel: label, ariaHasPopup: 'dialog' })

    this.symbolChooser = this.own(new SymbolChooser({ symbol, type }))
    this.symbolChooser.startup()
    this.tooltipDialog = this.own(new TooltipDialog({ content: this.symbolChooser, label }))
    this.symbolChooser.on('change', (changed) => {
      this.draw(changed)
      this.emit('change', changed)
    })
    this.symbolChooser.on('resize', () => this.tooltipDialog.updatePosition())
    this.draw(this.symbolChooser.getSymbol())
    this.listen(this.domNode, 'click', (event) => {
      event.stopPropagation()
      event.preventDefault()
      this.tooltipDialog.toggle(this.domNode)
    })
  }

  showBySymbol(symbol: MapSymbol | null | undefined): void {
    this.reset()
    if (!symbol) return
    this.symbol = symbol
    this.draw(symbol)
    this.symbolChooser.showBySymbol(symbol)
  }

  showByType(type: SymbolType | '' | null | undefined): void {
    this.reset()
    this.type = type ?? null
    this.symbolChooser.showByType(type)
    this.draw(this.symbolChooser.getSymbol())
  }

  getSymbol(): MapSymbol | null {
    return this.symbolChooser.getSymbol()
  }

  reset(): void {
    this.symbol = null
    this.type = null
    this.draw(null)
    this.symbolChooser.reset()
  }

  private draw(symbol: MapSymbol | null): void {
    const drawing = symbol && symbolUtils.createSymbolNode(symbol)
    this.domNode.replaceChildren(...(drawing ? [drawing] : []))
  }
}
