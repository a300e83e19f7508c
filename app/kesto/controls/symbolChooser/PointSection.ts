import type PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import type SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import { isOpen } from 'corvane/symbols/shapes'
import symbolUtils from '../../symbolUtils'
import Transparency from '../_Transparency'
import ColorPicker from '../ColorPicker'
import type IconTable from './IconTable'
import Section, { readColor, showColor } from './Section'
import { pointSets } from './symbolSets'

export type PointSymbol = SimpleMarkerSymbol | PictureMarkerSymbol

const template = `
<div class="symbol-section marker-symbol-section">
  <select class="kesto-input" aria-label="\${symbolSet}" data-attach-point="pointSymClassSelect"></select>
  <div class="icon-tables" data-attach-point="pointIconTables"></div>
  <div class="symbol-settings">
    <label><span>\${size}</span><div data-attach-point="pointSize"></div></label>
    <div class="symbol-preview" data-attach-point="pointSymPreview"></div>
    <div class="color-settings" data-attach-point="pointColorTr">
      <div><span>\${color}</span><div data-attach-point="pointColor"></div></div>
      <div><span>\${transparency}</span><div data-attach-point="pointAlpha"></div></div>
      <div><span>\${outlineColor}</span><div data-attach-point="pointOutlineColor"></div></div>
      <label><span>\${outlineWidth}</span><div data-attach-point="pointOutlineWidth"></div></label>
    </div>
  </div>
</div>`

/** The settings for point symbols: a shape with colors, or an image. */
export default class PointSection extends Section<PointSymbol> {
  pointSymClassSelect = this.attached<HTMLSelectElement>('pointSymClassSelect')
  pointIconTables = this.attached('pointIconTables')
  pointSize = this.makeNumberBox('pointSize', 1, 200)
  pointOutlineWidth = this.makeNumberBox('pointOutlineWidth', 0, 50)
  pointColorTr = this.attached('pointColorTr')
  pointSymPreview = this.attached('pointSymPreview')
  pointColor: ColorPicker
  pointAlpha: Transparency
  pointOutlineColor: ColorPicker
  _pointEventsBinded = false
  /** The requested sets. Each key is "def" and the number of the set. */
  #requestedSets: Record<string, Promise<void>> = {}
  #tables: IconTable[] = []

  constructor() {
    const texts = kestoNls.symbolChooser
    super({ template, texts })
    const { color, outlineColor } = texts
    this.pointColor = this.own(new ColorPicker({ label: color }, this.attached('pointColor')))
    this.pointAlpha = this.own(new Transparency({}, this.attached('pointAlpha')))
    this.pointOutlineColor = this.own(
      new ColorPicker({ label: outlineColor }, this.attached('pointOutlineColor')),
    )
    for (const number of pointSets)
      this.pointSymClassSelect.add(new Option(texts[`pointSet${number}`], String(number)))
  }

  show(symbol: PointSymbol): void {
    if (!this._pointEventsBinded) this.bindEvents()
    this.symbol = symbol
    this.showColorSettings()
    this.fill(() => this._initPointSettings(symbol))
    this._getPointSymbolBySetting()
  }

  buildSymbol(): PointSymbol | null {
    return this._getPointSymbolBySetting()
  }

  _initPointSettings(symbol: PointSymbol): void {
    if (symbolUtils.isPictureMarkerSymbol(symbol)) {
      this.pointSize.setValue(symbol.width)
      return
    }
    const { size, outline } = symbol
    const color = (isOpen(symbol) && outline?.color) || symbol.color
    this.pointSize.setValue(size)
    showColor(this.pointColor, color)
    this.pointAlpha.setAlpha(Number((color?.a ?? 0).toFixed(2)))
    if (!outline) return
    showColor(this.pointOutlineColor, outline.color)
    this.pointOutlineWidth.setValue(Math.round(outline.width))
  }

  _getPointSymbolBySetting(): PointSymbol | null {
    const symbol = symbolUtils.cloneSymbol(this.symbol)
    if (!symbol) return null
    const size = this.pointSize.getValue()!
    if (symbolUtils.isPictureMarkerSymbol(symbol)) {
      // An image that isn't square keeps its proportions until the user sets another size.
      if (size !== symbol.width) {
        // Keep the tip of a pin at its location.
        const factor = size / symbol.height
        symbol.setOffset(symbol.xoffset * factor, symbol.yoffset * factor)
        symbol.setWidth(size).setHeight(size)
      }
    } else {
      const color = readColor(this.pointColor, this.pointAlpha)
      // A cross consists only of its outline, so that has to be in the selected color.
      const outlineColor = isOpen(symbol) ? color : this.pointOutlineColor.getColor()
      symbol.setSize(size).setColor(color)
      symbol.setOutline(new SimpleLineSymbol('solid', outlineColor, this.pointOutlineWidth.getValue()!))
    }
    this.symbol = symbol
    this.drawPreview(this.pointSymPreview, symbol)
    return symbol
  }

  /** Requests each set only once, even if that fails. */
  _requestPointSymJson(number: number): void {
    this.#requestedSets[`def${number}`] ??= this.loadTable('marker', number, this.pointIconTables).then(
      (table) => {
        if (!table) return
        this.#tables.push(table)
        table.on('select', (symbol) => this._onPointSymIconItemClick(symbol as PointSymbol))
        this.showTable()
      },
      (error) => console.error('get point symbol failed', error),
    )
  }

  /** Selecting a symbol from the table replaces the shape or the image, but not the size and the colors. */
  _onPointSymIconItemClick(symbol: PointSymbol): void {
    const wasHidden = this.pointColorTr.hidden
    this.symbol = symbol
    this.showColorSettings()
    this.onSettingChange()
    if (this.pointColorTr.hidden !== wasHidden) this.emit('resize', {})
  }

  private bindEvents(): void {
    this._pointEventsBinded = true
    const { pointSymClassSelect, pointSize, pointColor, pointAlpha, pointOutlineColor } = this
    this.listen(pointSymClassSelect, 'change', () => this.showSet())
    this.watch(pointSize, pointColor, pointAlpha, pointOutlineColor, this.pointOutlineWidth)
    this.showSet()
  }

  private showSet(): void {
    this._requestPointSymJson(Number(this.pointSymClassSelect.value))
    this.showTable()
  }

  private showTable(): void {
    const selectedSet = Number(this.pointSymClassSelect.value)
    for (const { domNode, name } of this.#tables) domNode.hidden = name !== selectedSet
  }

  private showColorSettings(): void {
    this.pointColorTr.hidden = symbolUtils.isPictureMarkerSymbol(this.symbol)
  }
}
