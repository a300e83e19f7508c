/*
 * Edits a fill symbol. Data goes from a symbol into the controls through show, and back through
 * _getFillSymbolBySetting, which builds a new symbol from the controls, draws the preview and
 * stores the result. Selecting a symbol in the icon table takes the same path and then reports a
 * change.
 */
import { drawSymbol, type VectorShape } from 'corvane/symbols/preview'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import Transparency from '../_Transparency'
import ColorPicker from '../ColorPicker'
import Section, { readColor, showColor } from './Section'

const template = `
<div class="symbol-section fill-symbol-section">
  <div class="icon-tables" data-attach-point="fillIconTables"></div>
  <div class="symbol-settings">
    <div><span>\${color}</span><div data-attach-point="fillColor"></div></div>
    <div><span>\${transparency}</span><div data-attach-point="fillAlpha"></div></div>
    <div><span>\${outlineColor}</span><div data-attach-point="fillOutlineColor"></div></div>
    <label><span>\${outlineWidth}</span><div data-attach-point="fillOutlineWidth"></div></label>
    <div class="symbol-preview wide" data-attach-point="fillSymPreview"></div>
  </div>
</div>`

/** A rectangle that is large enough to judge a color. */
const previewShape: VectorShape = { type: 'path', path: 'M -80,-12 H 80 V 12 H -80 Z' }

export default class FillSection extends Section<SimpleFillSymbol> {
  /**
   * Field initializers run once super has returned, so the template's elements can be looked up
   * here.
   */
  fillIconTables = this.attached('fillIconTables')
  fillOutlineWidth = this.makeNumberBox('fillOutlineWidth', 0, 50, 1)
  fillSymPreview = this.attached('fillSymPreview')
  fillColor: ColorPicker
  fillAlpha: Transparency
  fillOutlineColor: ColorPicker
  /**
   * Events are bound and the icon table is loaded at the first show, and only once.
   */
  #isBound = false

  constructor() {
    const texts = kestoNls.symbolChooser
    super({ template, texts })
    const { color, outlineColor } = texts
    this.fillColor = this.own(new ColorPicker({ label: color }, this.attached('fillColor')))
    this.fillAlpha = this.own(new Transparency({}, this.attached('fillAlpha')))
    this.fillOutlineColor = this.own(
      new ColorPicker({ label: outlineColor }, this.attached('fillOutlineColor')),
    )
  }

  show({ color, outline }: SimpleFillSymbol): void {
    if (!this.#isBound) this.bindEvents()
    this.fill(() => {
      showColor(this.fillColor, color)
      // A symbol without a color gets an alpha of 0.
      this.fillAlpha.setAlpha(color?.a ?? 0)
      // Without an outline, the picker keeps its earlier color, and the width becomes 0.
      if (outline) showColor(this.fillOutlineColor, outline.color)
      this.fillOutlineWidth.setValue(Math.round(outline?.width ?? 0))
    })
    // The stored symbol is a new one made from the settings, not the one passed in: an outline
    // width of 1.4 has become 1, and the style is solid.
    this._getFillSymbolBySetting()
  }

  buildSymbol(): SimpleFillSymbol {
    return this._getFillSymbolBySetting()
  }

  _getFillSymbolBySetting(): SimpleFillSymbol {
    const width = this.fillOutlineWidth.getValue()!
    const outline = new SimpleLineSymbol('solid', this.fillOutlineColor.getColor(), width)
    const symbol = new SimpleFillSymbol('solid', outline, readColor(this.fillColor, this.fillAlpha))
    this.fillSymPreview.replaceChildren(drawSymbol(symbol, { width: 200, height: 40, shape: previewShape }))
    this.symbol = symbol
    return symbol
  }

  /** Selecting a symbol from the table replaces all settings. */
  _onFillSymIconItemClick(symbol: SimpleFillSymbol): void {
    this.show(symbol)
    this.onSettingChange()
  }

  private bindEvents(): void {
    // Set before loading starts, so another show in the meantime doesn't bind twice. After a
    // failed load, the table isn't requested again.
    this.#isBound = true
    this.watch(this.fillColor, this.fillAlpha, this.fillOutlineColor, this.fillOutlineWidth)
    this.loadTable('fill', 'fill', this.fillIconTables).then(
      (table) => table?.on('select', (symbol) => this._onFillSymIconItemClick(symbol as SimpleFillSymbol)),
      (error) => console.error('get fill symbol failed', error),
    )
  }
}
