import SimpleLineSymbol, { type LineStyle } from 'corvane/symbols/SimpleLineSymbol'
import Transparency from '../_Transparency'
import ColorPicker from '../ColorPicker'
import Section, { readColor, showColor } from './Section'

const styles: LineStyle[] = [
  'solid',
  'dash',
  'dot',
  'dashdot',
  'dashdotdot',
  'longdash',
  'longdashdot',
  'shortdash',
  'shortdot',
  'shortdashdot',
  'shortdashdotdot',
  'none',
]

const template = `
<div class="symbol-section line-symbol-section">
  <div class="icon-tables" data-attach-point="lineIconTables"></div>
  <div class="symbol-settings">
    <div><span>\${color}</span><div data-attach-point="lineColor"></div></div>
    <div><span>\${transparency}</span><div data-attach-point="lineAlpha"></div></div>
    <label><span>\${width}</span><div data-attach-point="lineWidth"></div></label>
    <label><span>\${style}</span><select class="kesto-input" data-attach-point="lineStylesSelect"></select></label>
    <div class="symbol-preview wide" data-attach-point="lineSymPreview"></div>
  </div>
</div>`

export default class LineSection extends Section<SimpleLineSymbol> {
  lineIconTables = this.attached('lineIconTables')
  lineStylesSelect = this.attached<HTMLSelectElement>('lineStylesSelect')
  lineWidth = this.makeNumberBox('lineWidth', 0, 50)
  lineSymPreview = this.attached('lineSymPreview')
  lineColor: ColorPicker
  lineAlpha: Transparency
  #isBound = false

  constructor() {
    const texts = kestoNls.symbolChooser
    super({ template, texts })
    this.lineColor = this.own(new ColorPicker({ label: texts['color'] }, this.attached('lineColor')))
    this.lineAlpha = this.own(new Transparency({}, this.attached('lineAlpha')))
    for (const style of styles) this.lineStylesSelect.add(new Option(texts[`${style}Line`], style))
  }

  show(symbol: SimpleLineSymbol): void {
    if (!this.#isBound) this.bindEvents()
    this.fill(() => {
      showColor(this.lineColor, symbol.color)
      this.lineAlpha.setAlpha(symbol.color?.a ?? 0)
      this.lineWidth.setValue(symbol.width)
      this.lineStylesSelect.value = symbol.style
    })
    this._getLineSymbolBySetting()
  }

  buildSymbol(): SimpleLineSymbol {
    return this._getLineSymbolBySetting()
  }

  _getLineSymbolBySetting(): SimpleLineSymbol {
    const style = this.lineStylesSelect.value as LineStyle
    const color = readColor(this.lineColor, this.lineAlpha)
    const symbol = new SimpleLineSymbol(style, color, this.lineWidth.getValue()!)
    this.drawPreview(this.lineSymPreview, symbol)
    this.symbol = symbol
    return symbol
  }

  /** Selecting a symbol from the table replaces all settings. */
  _onLineSymIconItemClick(symbol: SimpleLineSymbol): void {
    this.show(symbol)
    this.onSettingChange()
  }

  private bindEvents(): void {
    this.#isBound = true
    this.watch(this.lineColor, this.lineStylesSelect, this.lineAlpha, this.lineWidth)
    this.loadTable('line', 'line', this.lineIconTables).then(
      (table) => table?.on('select', (symbol) => this._onLineSymIconItemClick(symbol as SimpleLineSymbol)),
      (error) => console.error('get line symbol failed', error),
    )
  }
}
