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
  /** The stored record, and its layer. Without a record, this is a new line for the first layer. */
  record?: LayerRecord
  option?: LayerOption
  /** Whether the layer is no longer on the map. */
  isGone?: boolean
}

/** The controls of one line in the table, and the record that it is saved as. */
export default class LayerLine extends Control<{ change: [] }> {
  readonly selectNode = make('select', 'kesto-input')
  readonly labelNode = make('input', 'kesto-input')
  readonly refreshBox: CheckBox
  readonly imageNode = make('div')
  /** Undefined if the layer isn't on the map, or can't be shown now. */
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
    // A label that is the same as the layer's name is plain text.
    this.labelNode.value = (label === layer ? label : asTyped(label)) ?? ''
    this.showIcon()
    this.showRefresh()
    this.listen(this.selectNode, 'change', () => {
      this.option = options[Number(this.selectNode.value)]
      // A layer that isn't on the map can't be selected again.
      this.selectNode.querySelector('option[value=""]')?.remove()
      // If the author returns to the stored layer, its record is as it was.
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

  /** Only feature collections have this option. The map refreshes other layers itself. */
  private showRefresh(): void {
    const isCollection = !!this.option?.isCollection
    this.refreshBox.setStatus(isCollection)
    this.refreshBox.domNode.title = isCollection ? this.#nls.enableRefresh : this.#nls.disableRefresh
  }
}

/** The stored record, with the layer's current title, ID, and URL. */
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

/** The HTML of the icon: for the panel, and for the legend of the clusters. */
function drawingsOf({ icon }: SymbolData): Pick<LayerRecord, 'panelImageData' | 'imageData'> {
  return {
    panelImageData: drawIcon(icon, sizes.panel).outerHTML,
    imageData: drawIcon(icon, sizes.table).innerHTML || '<div></div>',
  }
}
