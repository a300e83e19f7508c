import ClassBreaksRenderer, { type ClassBreakInfo } from 'corvane/renderers/ClassBreaksRenderer'
import type Renderer from 'corvane/renderers/Renderer'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import UniqueValueRenderer, { type UniqueValueInfo } from 'corvane/renderers/UniqueValueRenderer'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import NumberBox, { type NumberBoxOptions } from 'toolkit/NumberBox'
import rendererUtils from '../rendererUtils'
import symbolUtils from '../symbolUtils'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import {
  makeColoredSymbol,
  makeSizedMarker,
  recolor,
  sizeOf,
  typeOfSymbol,
} from './rendererChooser/classSymbols'
import { createGradient, evenSteps, ramps, sampleColors, schemes } from './rendererChooser/colors'
import SymbolRows, {
  _drawSymbolPreview,
  type SymbolRow,
  type SymbolRowData,
} from './rendererChooser/SymbolRows'
import { template } from './rendererChooser/template'
import SymbolChooser, { type SymbolType } from './SymbolChooser'
import './css/rendererChooser.css'

export interface RendererChooserOptions extends WidgetOptions {
  renderer?: Renderer | null
  /** The type of symbols to start with if there is no renderer. */
  type?: SymbolType | '' | null
  /** The names of the fields that the user can select. */
  fields?: string[]
}

type Kind = 'simple' | 'unique' | 'color' | 'size'

/** `info` is the entry in the original renderer. It keeps the properties that can't be edited here. */
type UniqueValueRow = SymbolRowData & { value: string; info?: UniqueValueInfo }
type ClassBreakRow = SymbolRowData & { from: number; to: number; info?: ClassBreakInfo }

const sizeOptions = { min: 1, max: 200, autoCorrect: true }

/** Edits how a layer's features are drawn: all alike, by value, or by number in graduated colors or sizes. */
export default class RendererChooser extends Control {
  declaredClass = 'kesto.controls.RendererChooser'
  renderer: Renderer | null = null
  type: SymbolType | null = null
  fields: string[]

  rendererSelect = this.attached<HTMLSelectElement>('rendererSelect')
  fieldSelectTr = this.attached('fieldSelectTr')
  fieldComboBox = this.attached<HTMLSelectElement>('fieldComboBox')
  colorBlockTr = this.attached('colorBlockTr')
  uniqueColorSelect = this.attached<HTMLSelectElement>('uniqueColorSelect')
  colorBarTr = this.attached('colorBarTr')
  classBreaksColorSelect = this.attached<HTMLSelectElement>('classBreaksColorSelect')
  domainTr = this.attached('domainTr')
  minDomain = this.makeNumberBox('minDomain')
  maxDomain = this.makeNumberBox('maxDomain')
  classCountTr = this.attached('classCountTr')
  classCount = this.makeNumberBox('classCount', { value: 5, min: 1, max: 100, step: 1, autoCorrect: true })
  symbolSizeDomainTr = this.attached('symbolSizeDomainTr')
  minSymbolSize = this.makeNumberBox('minSymbolSize', { ...sizeOptions, value: 8 })
  maxSymbolSize = this.makeNumberBox('maxSymbolSize', { ...sizeOptions, value: 40 })
  uniqueSetting = this.attached('uniqueSetting')
  btnAddUniqueValue = this.attached<HTMLButtonElement>('btnAddUniqueValue')
  uniqueValueDiv = this.attached('uniqueValueDiv')
  classBreaksSetting = this.attached('classBreaksSetting')
  defaultSymRow = this.attached('defaultSymRow')
  defaultSymPreview = this.attached('defaultSymPreview')
  btnDefaultSym = this.attached<HTMLButtonElement>('btnDefaultSym')
  defaultSymSection = this.attached('defaultSymSection')
  selectedSymSection = this.attached('selectedSymSection')
  uniqueSelectedSymInfoSet = this.attached('uniqueSelectedSymInfoSet')
  uniqueSelectedValue = this.attached<HTMLInputElement>('uniqueSelectedValue')
  uniqueSelectedLabel = this.attached<HTMLInputElement>('uniqueSelectedLabel')
  classBreaksSelectedInfoSet = this.attached('classBreaksSelectedInfoSet')
  selectedFrom = this.makeNumberBox('selectedFrom')
  selectedTo = this.makeNumberBox('selectedTo')
  classBreakSelectedLabel = this.attached<HTMLInputElement>('classBreakSelectedLabel')

  defaultSymbolChooser: SymbolChooser
  selectedSymbolChooser: SymbolChooser
  #uniqueRows: SymbolRows<UniqueValueRow>
  #breakRows: SymbolRows<ClassBreakRow>
  /** Null if neither the given renderer nor the user has set one. */
  #defaultSymbol: MapSymbol | null = null

  constructor(options: RendererChooserOptions = {}, node?: HTMLElement | string | null) {
    super({ template, texts: kestoNls.rendererChooser, baseClass: 'kesto-renderer-chooser' }, node)
    applyWidgetOptions(this, options)
    this.fields = options.fields ?? []
    this.defaultSymbolChooser = this.own(new SymbolChooser({}, this.attached('defaultSymbolChooser')))
    this.selectedSymbolChooser = this.own(new SymbolChooser({}, this.attached('selectedSymbolChooser')))
    this.#uniqueRows = this.own(
      new SymbolRows<UniqueValueRow>(
        { className: 'unique-symbol-tr', cellName: 'edit-td', textOf: ({ value }) => value },
        this.attached('uniqueSysTbody'),
      ),
    )
    this.#breakRows = this.own(
      new SymbolRows<ClassBreakRow>(
        { className: 'class-breaks-tr', cellName: 'label-td', textOf: ({ label }) => label },
        this.attached('classBreaksTbody'),
      ),
    )
    for (const field of this.fields) this.fieldComboBox.add(new Option(field, field))
    fillWithColors(this.uniqueColorSelect, schemes)
    fillWithColors(this.classBreaksColorSelect, ramps)
    this.bindEvents()
    if (options.renderer) this.showByRenderer(options.renderer)
    else if (options.type) this.showByType(options.type)
    this.showKind()
  }

  get _selectedUniqueValueTr(): SymbolRow<UniqueValueRow> | null {
    return this.#uniqueRows.selected
  }

  get _selectedClassBreakTr(): SymbolRow<ClassBreakRow> | null {
    return this.#breakRows.selected
  }

  get kind(): Kind {
    return this.rendererSelect.value as Kind
  }

  showByRenderer(renderer: Renderer | null | undefined): void {
    this.reset()
    if (!renderer) return
    const copy = rendererUtils.cloneRenderer(renderer)
    const { isSimpleRenderer, isUniqueValueRenderer, isClassBreaksRenderer } = rendererUtils
    const infos = isUniqueValueRenderer(copy) || isClassBreaksRenderer(copy) ? copy.infos : []
    const symbol = copy && ('symbol' in copy ? copy.symbol : 'defaultSymbol' in copy && copy.defaultSymbol)
    const defaultSymbol = (symbol || null) as MapSymbol | null
    const type = typeOfSymbol(defaultSymbol ?? infos.find((info) => info.symbol)?.symbol)
    this.renderer = copy
    this.setType(type)
    this.defaultSymbolChooser.showBySymbol(defaultSymbol)
    // Keep a symbol that the chooser can't edit until the user replaces it.
    if (!this.defaultSymbolChooser.getSymbol()) this.defaultSymbolChooser.showByType(type)
    this._onDefaultSymbolChange(defaultSymbol)
    if (isUniqueValueRenderer(copy)) this._showUniqueValueRenderer(copy)
    else if (isClassBreaksRenderer(copy)) this._showClassBreaksRenderer(copy)
    else if (!isSimpleRenderer(copy)) this.showByType(type)
    this.showKind()
  }

  showByType(type: SymbolType | '' | null | undefined): void {
    this.reset()
    this.setType(type || null)
    this.defaultSymbolChooser.showByType(type)
    this._onDefaultSymbolChange(this.defaultSymbolChooser.getSymbol())
    this.showKind()
  }

  reset(): void {
    this.renderer = null
    this.#uniqueRows.clear()
    this.#breakRows.clear()
    this.defaultSymbolChooser.reset()
    this.selectedSymbolChooser.reset()
    this.setType(null)
    this._onDefaultSymbolChange(null)
    for (const box of [this.minDomain, this.maxDomain]) box.value = ''
  }

  getRenderer(): Renderer {
    const { kind } = this
    if (kind === 'simple') {
      const renderer = this.copyRenderer(rendererUtils.isSimpleRenderer) ?? new SimpleRenderer(null)
      renderer.symbol = symbolUtils.cloneSymbol(this.#defaultSymbol)
      return renderer
    }
    const field = this.fieldComboBox.value
    const symbol = symbolUtils.cloneSymbol(this.#defaultSymbol)
    if (kind === 'unique') {
      const renderer =
        this.copyRenderer(rendererUtils.isUniqueValueRenderer, field) ?? new UniqueValueRenderer(null, field)
      renderer.defaultSymbol = symbol
      renderer.infos = this.#uniqueRows.rows.map(({ info, value, label, symbol }) => ({
        ...info,
        value,
        label,
        symbol: symbolUtils.cloneSymbol(symbol),
      }))
      return renderer
    }
    const renderer =
      this.copyRenderer(rendererUtils.isClassBreaksRenderer, field) ?? new ClassBreaksRenderer(null, field)
    renderer.defaultSymbol = symbol
    renderer.infos = this.#breakRows.rows.map(({ info, from, to, label, symbol }) => ({
      ...info,
      minValue: from,
      maxValue: to,
      label,
      symbol: symbolUtils.cloneSymbol(symbol),
    }))
    return renderer
  }

  /**
   * A copy of the given renderer, to keep what can't be edited here, such as a normalization. Null if the drawing style
   * or field has changed.
   */
  private copyRenderer<R extends Renderer>(
    isType: (renderer: Renderer | null) => renderer is R,
    field?: string,
  ): R | null {
    const renderer = rendererUtils.cloneRenderer(this.renderer)
    if (!isType(renderer)) return null
    return field === undefined || ('attributeField' in renderer && renderer.attributeField === field)
      ? renderer
      : null
  }

  private bindEvents(): void {
    const listen = (element: HTMLElement | NumberBox, listener: () => void) =>
      this.listen(element instanceof NumberBox ? element.inputNode : element, 'change', listener)
    listen(this.rendererSelect, () => this.showKind())
    this.listen(this.btnDefaultSym, 'click', () => this.showDefaultSymbol())
    this.own(this.defaultSymbolChooser.on('change', (symbol) => this._onDefaultSymbolChange(symbol)))
    this.own(this.selectedSymbolChooser.on('change', (symbol) => this._onSelectedSymbolChange(symbol)))

    this.listen(this.btnAddUniqueValue, 'click', () => this.addUniqueValue())
    this.listen(this.uniqueSelectedValue, 'input', () => this._onSelectedValueChange())
    this.listen(this.uniqueSelectedLabel, 'input', () => {
      if (this._selectedUniqueValueTr) this._selectedUniqueValueTr.label = this.uniqueSelectedLabel.value
    })
    listen(this.uniqueColorSelect, () => this._onUniqueColorChange())
    this.own(this.#uniqueRows.on('select', (row) => this._selectUniqueValueTr(row)))
    this.own(this.#uniqueRows.on('rows', () => this.showTables()))

    const { minDomain, maxDomain, classCount, classBreaksColorSelect, minSymbolSize, maxSymbolSize } = this
    for (const control of [
      minDomain,
      maxDomain,
      classCount,
      classBreaksColorSelect,
      minSymbolSize,
      maxSymbolSize,
    ])
      listen(control, () => this._updateClassBreaksTable())
    listen(this.selectedFrom, () => this._onSelectedRangeChange())
    listen(this.selectedTo, () => this._onSelectedRangeChange())
    this.listen(this.classBreakSelectedLabel, 'input', () => {
      const row = this._selectedClassBreakTr
      if (!row) return
      row.label = this.classBreakSelectedLabel.value
      this.#breakRows.show(row)
    })
    this.own(this.#breakRows.on('select', (row) => this._selectClassBreaksTr(row)))
    this.own(this.#breakRows.on('rows', () => this.showTables()))
  }

  /** Graduated sizes are only available for points. */
  private setType(type: SymbolType | null): void {
    this.type = type
    const kinds: Kind[] = ['simple', 'unique', 'color']
    if (type === 'marker') kinds.push('size')
    const texts = kestoNls.rendererChooser
    this.rendererSelect.replaceChildren(...kinds.map((kind) => new Option(texts[kind], kind)))
  }

  private showKind(): void {
    const { kind } = this
    const isByNumber = kind === 'color' || kind === 'size'
    this.fieldSelectTr.hidden = kind === 'simple'
    this.colorBlockTr.hidden = kind !== 'unique'
    this.colorBarTr.hidden = kind !== 'color'
    this.domainTr.hidden = !isByNumber
    this.classCountTr.hidden = !isByNumber
    this.symbolSizeDomainTr.hidden = kind !== 'size'
    this.defaultSymRow.hidden = kind === 'simple'
    this.showTables()
    this.showDefaultSymbol()
  }

  private showTables(): void {
    const { kind } = this
    const hasClasses = this.#breakRows.rows.length > 0
    this.uniqueSetting.hidden = kind !== 'unique'
    this.uniqueValueDiv.hidden = !this.#uniqueRows.rows.length
    this.classBreaksSetting.hidden = !(kind === 'color' || kind === 'size') || !hasClasses
  }

  private showDefaultSymbol(): void {
    if (this.#uniqueRows.selected) this.#uniqueRows.select(null)
    if (this.#breakRows.selected) this.#breakRows.select(null)
    this.selectedSymSection.hidden = true
    this.defaultSymSection.hidden = false
  }

  _showSelectedSymbol(symbol: MapSymbol | null): void {
    this.defaultSymSection.hidden = true
    this.selectedSymSection.hidden = false
    this.uniqueSelectedSymInfoSet.hidden = this.kind !== 'unique'
    this.classBreaksSelectedInfoSet.hidden = this.kind !== 'color' && this.kind !== 'size'
    this.selectedSymbolChooser.showBySymbol(symbol)
  }

  _onDefaultSymbolChange(symbol: MapSymbol | null): void {
    this.#defaultSymbol = symbol
    _drawSymbolPreview(this.defaultSymPreview, symbol)
  }

  _onSelectedSymbolChange(symbol: MapSymbol): void {
    const { selected: valueRow } = this.#uniqueRows
    const { selected: rangeRow } = this.#breakRows
    for (const row of [valueRow, rangeRow]) if (row) row.symbol = symbol
    if (valueRow) this.#uniqueRows.show(valueRow)
    if (rangeRow) this.#breakRows.show(rangeRow)
  }

  // Unique values

  _showUniqueValueRenderer({ attributeField, infos }: UniqueValueRenderer): void {
    this.rendererSelect.value = 'unique'
    this.selectField(attributeField)
    for (const info of infos) {
      const value = String(info.value)
      this.#uniqueRows.add({ symbol: info.symbol, value: value.trim(), label: info.label ?? value, info })
    }
  }

  _addUniqueValueTr(symbol: MapSymbol | null, value: string, label: string): void {
    this.#uniqueRows.select(this.#uniqueRows.add({ symbol, value: value.trim(), label }))
  }

  _getUniqueSymbol(color: Parameters<typeof makeColoredSymbol>[1]): MapSymbol | null {
    return makeColoredSymbol(this.type, color, this.defaultSymbolChooser.getSymbol())
  }

  private addUniqueValue(): void {
    const { rows } = this.#uniqueRows
    const name = kestoNls.rendererChooser.newValue
    let number = rows.length + 1
    while (rows.some(({ value }) => value === `${name} ${number}`)) number++
    const colors = this.getUniqueColors()
    const symbol = this._getUniqueSymbol(colors[rows.length % colors.length]!)
    this._addUniqueValueTr(symbol, `${name} ${number}`, `${name} ${number}`)
    // Select the new value, so that typing replaces it.
    this.uniqueSelectedValue.select()
    this.uniqueSelectedValue.focus()
  }

  private getUniqueColors() {
    const scheme = schemes[this.uniqueColorSelect.value]!
    return sampleColors(scheme, scheme.length)
  }

  _onUniqueColorChange(): void {
    const colors = this.getUniqueColors()
    for (const [i, row] of this.#uniqueRows.rows.entries()) {
      const symbol = symbolUtils.cloneSymbol(row.symbol)
      if (!symbol || symbolUtils.isPictureMarkerSymbol(symbol)) continue
      row.symbol = recolor(symbol, colors[i % colors.length]!)
      this.#uniqueRows.show(row)
      if (row === this._selectedUniqueValueTr) this._showSelectedSymbol(row.symbol)
    }
  }

  _selectUniqueValueTr(row: SymbolRow<UniqueValueRow> | null): void {
    if (!row) {
      this.showDefaultSymbol()
      return
    }
    this.uniqueSelectedValue.value = row.value
    this.uniqueSelectedLabel.value = row.label
    this._showSelectedSymbol(row.symbol)
  }

  /** The label changes with the value until it has its own text. */
  _onSelectedValueChange(): void {
    const row = this._selectedUniqueValueTr
    if (!row) return
    const value = this.uniqueSelectedValue.value.trim()
    if (row.label === row.value) {
      row.label = value
      this.uniqueSelectedLabel.value = value
    }
    row.value = value
    this.#uniqueRows.show(row)
  }

  // Classes

  _showClassBreaksRenderer({ attributeField, infos }: ClassBreaksRenderer): void {
    this.rendererSelect.value = 'color'
    this.selectField(attributeField)
    this.classCount.setValue(infos.length)
    for (const info of infos) {
      const { minValue: from, maxValue: to, symbol } = info
      this.#breakRows.add({ symbol, from, to, label: info.label || `${from} —— ${to}`, info })
    }
    const finite = (values: number[]) => values.filter(Number.isFinite)
    const lowest = Math.min(...finite(infos.map(({ minValue }) => minValue)))
    const highest = Math.max(...finite(infos.map(({ maxValue }) => maxValue)))
    if (Number.isFinite(lowest)) this.minDomain.setValue(lowest)
    if (Number.isFinite(highest)) this.maxDomain.setValue(highest)
    const sizes = infos.map(({ symbol }) => sizeOf(symbol)).filter((size) => size !== null)
    if (this.type !== 'marker' || !sizes.length) return
    const [smallest, largest] = [Math.min(...sizes), Math.max(...sizes)]
    this.minSymbolSize.setValue(smallest)
    this.maxSymbolSize.setValue(largest)
    if (smallest !== largest) this.rendererSelect.value = 'size'
  }

  _updateClassBreaksTable(): void {
    this.#breakRows.clear()
    const [lowest, highest] = readRange(this.minDomain, this.maxDomain)
    const [smallest, largest] = readRange(this.minSymbolSize, this.maxSymbolSize)
    if (Number.isNaN(lowest) || Number.isNaN(highest) || lowest === highest) return
    const count = this.classCount.getValue()!
    const breaks = evenSteps(lowest, highest, count + 1).map((value) => Number(value.toFixed(4)))
    const symbols =
      this.kind === 'size'
        ? this._createSizeClassBreaksSymbols(count, smallest, largest)
        : this._createColorClassBreaksSymbols(count)
    for (const [i, symbol] of symbols.entries()) {
      const [from, to] = [breaks[i]!, breaks[i + 1]!]
      this._addClassBreaksTr(symbol, from, to, formatRange(from, to))
    }
  }

  _createColorClassBreaksSymbols(count: number): (MapSymbol | null)[] {
    const colors = sampleColors(ramps[this.classBreaksColorSelect.value]!, count)
    return colors.map((color) => this._getUniqueSymbol(color))
  }

  _createSizeClassBreaksSymbols(count: number, smallest: number, largest: number): (MapSymbol | null)[] {
    const symbol = this.defaultSymbolChooser.getSymbol()
    return evenSteps(smallest, largest, count).map((size) => makeSizedMarker(symbol, size))
  }

  _addClassBreaksTr(symbol: MapSymbol | null, from: number, to: number, label: string): void {
    this.#breakRows.add({ symbol, from, to, label })
    this.showDefaultSymbol()
  }

  _selectClassBreaksTr(row: SymbolRow<ClassBreakRow> | null): void {
    if (!row) {
      this.showDefaultSymbol()
      return
    }
    this.selectedFrom.setValue(row.from)
    this.selectedTo.setValue(row.to)
    this.classBreakSelectedLabel.value = row.label
    this._showSelectedSymbol(row.symbol)
  }

  _onSelectedRangeChange(): void {
    const [from, to] = readRange(this.selectedFrom, this.selectedTo)
    const row = this._selectedClassBreakTr
    if (!row || Number.isNaN(from) || Number.isNaN(to)) return
    const label = formatRange(from, to)
    Object.assign(row, { from, to, label })
    this.classBreakSelectedLabel.value = label
    this.#breakRows.show(row)
  }

  private makeNumberBox(attachPoint: string, options: NumberBoxOptions = {}): NumberBox {
    const { needNumber: invalidMessage } = kestoNls.filterBuilder
    return this.own(new NumberBox({ invalidMessage, ...options }, this.attached(attachPoint)))
  }

  /** A field that isn't listed comes from the given renderer. Add it, to keep it. */
  private selectField(field: unknown): void {
    if (typeof field !== 'string' || !field) return
    const isListed = [...this.fieldComboBox.options].some(({ value }) => value === field)
    if (!isListed) this.fieldComboBox.add(new Option(field, field))
    this.fieldComboBox.value = field
  }
}

function formatRange(from: number, to: number): string {
  return `${from} — ${to}`
}

/** Reads two numbers, and swaps them if they are in the wrong order. */
function readRange(low: NumberBox, high: NumberBox): [number, number] {
  const [from = Number.NaN, to = Number.NaN] = [low.getValue(), high.getValue()]
  if (!(from > to)) return [from, to]
  low.setValue(to)
  high.setValue(from)
  return [to, from]
}

/** Lists the names of the color schemes, and shows the colors of the selected one below. */
function fillWithColors(select: HTMLSelectElement, palettes: Record<string, string[]>): void {
  const names = kestoNls.rendererChooser as Record<string, string>
  for (const name of Object.keys(palettes)) select.add(new Option(names[name], name))
  const preview = select.nextElementSibling as HTMLElement
  const updatePreview = () =>
    (preview.style.background = createGradient(palettes[select.value]!, palettes === ramps))
  select.addEventListener('change', updatePreview)
  updatePreview()
}
