import { isSameAddress } from 'corvane/urlUtils'
import CheckBox from 'kesto/controls/CheckBox'
import { missingLayerOption } from 'kesto/showMissingLayers'
import asTyped from 'toolkit/asTyped'
import Control from 'toolkit/Control'
import { sanitizeHTML } from 'toolkit/html'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import type { LayerRecord, SymbolData } from '../InfoSummaryConfig'
import { drawingOf } from '../js/symbolRecords'
import type { LayerOption } from './layerOptions'
import type texts from './nls/strings.json'
import { drawIcon, sizes, usualSymbol } from './symbolChoices'

interface Options {
  options: LayerOption[]
  nls: typeof texts
  /** What is stored of the line, and the layer that it is for; a new one takes the first layer. */
  record?: LayerRecord
  option?: LayerOption
  /** Whether the map has lost it. */
  isGone?: boolean
}

/** What stands in one line of the table, and the layer that it is saved as. */
export default class LayerLine extends Control<{ change: [] }> {
  readonly selectNode = make('select', 'kesto-input')
  readonly labelNode = make('input', 'kesto-input')
  readonly refreshBox: CheckBox
  readonly imageNode = make('div')
  /** None where the map has lost it, or can't show it now. */
  option: LayerOption | undefined
  #record: LayerRecord
  #nls: typeof texts

  constructor({ options, nls, record: stored, option, isGone }: Options) {
    super()
    this.#nls = nls
    const record = stored && option ? renewed(stored, option) : stored
    this.selectNode.ariaLabel = nls.layerName
    this.labelNode.ariaLabel = nls.layerLabel
    this.selectNode.append(...options.map(({ title }, index) => new Option(title, String(index))))
    this.refreshBox = this.own(
      new CheckBox({ checked: record?.refresh ?? false, onChange: () => this.emit('change') }),
    )
    this.refreshBox.boxNode.ariaLabel = nls.layerRefresh
    this.option = record ? option : options[0]
    this.#record = record ?? recordOf(this.option!)
    const { layer: title } = this.#record
    if (!this.option)
      this.selectNode.prepend(isGone ? missingLayerOption(title, '') : new Option(title, '', true, true))
    else this.selectNode.value = String(options.indexOf(this.option))
    const { label, layer } = record ?? {}
    // Left at the layer's name, it is plain text.
    this.labelNode.value = (label === layer ? label : asTyped(label)) ?? ''
    this.showIcon()
    this.showRefresh()
    this.listen(this.selectNode, 'change', () => {
      this.option = options[Number(this.selectNode.value)]
      // The one that the map has lost can't be chosen again.
      this.selectNode.querySelector('option[value=""]')?.remove()
      // Who chose another layer by mistake finds the stored one as it was.
      if (this.option) this.#record = record && this.option === option ? record : recordOf(this.option)
      this.showIcon()
      this.showRefresh()
    })
  }

  get symbolData(): SymbolData | undefined {
    return this.#record.symbolData
  }

  takeSymbol(symbolData: SymbolData): void {
    this.#record = { ...this.#record, ...drawingsOf(symbolData), symbolData }
    this.showIcon()
  }

  getRecord(): LayerRecord {
    const { value } = this.labelNode
    const { layer } = this.#record
    const label = (value !== layer && value.includes('<') ? sanitizeHTML(value) : value) || layer
    return { ...this.#record, label, refresh: this.refreshBox.getValue() }
  }

  private showIcon(): void {
    const stored = drawingOf(this.#record)
    const drawing = drawIcon(this.symbolData?.icon, sizes.table)
    if (stored) showMarkup(drawing, stored)
    drawing.title = this.#nls.iconColumnText
    this.imageNode.replaceChildren(drawing)
  }

  /** Other layers are read anew as the map does it. */
  private showRefresh(): void {
    const isCollection = !!this.option?.isCollection
    this.refreshBox.setStatus(isCollection)
    this.refreshBox.domNode.title = isCollection ? this.#nls.enableRefresh : this.#nls.disableRefresh
  }
}

/** What is stored, under the names that the layer has now. */
function renewed(
  record: LayerRecord,
  { title, layer: { id, url, parentLayerID } }: LayerOption,
): LayerRecord {
  const label = record.label === record.layer ? title : record.label
  const isMoved = !!url && !isSameAddress(url, record.url)
  return {
    ...record,
    layer: title,
    label,
    id,
    ...(isMoved && { url }),
    ...(parentLayerID && { parentLayerID }),
  }
}

function recordOf(option: LayerOption): LayerRecord {
  const symbolData = usualSymbol(option)
  const { title, layer } = option
  return { layer: title, label: title, refresh: false, ...layer, symbolData, ...drawingsOf(symbolData) }
}

/** The icon for the panel, and for the legend of the clusters. */
function drawingsOf({ icon }: SymbolData): Pick<LayerRecord, 'panelImageData' | 'imageData'> {
  return {
    panelImageData: drawIcon(icon, sizes.panel).outerHTML,
    imageData: drawIcon(icon, sizes.table).innerHTML || '<div></div>',
  }
}
