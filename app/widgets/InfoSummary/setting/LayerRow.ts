import { isSameUrl } from 'corvane/urlUtils'
import CheckBox from 'kesto/controls/CheckBox'
import { missingLayerOption } from 'kesto/showMissingLayers'
import Control from 'toolkit/Control'
import { sanitizeHTML } from 'toolkit/html'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import unescapeLabel from 'toolkit/unescapeLabel'
import type { LayerRecord, SymbolData } from '../InfoSummaryConfig'
import { getIconMarkup } from '../js/symbolRecords'
import { drawIcon, getDefaultSymbolData, sizes } from './layerIcons'
import type { LayerOption } from './loadLayerOptions'
import type texts from './nls/strings.json'

interface Options {
  options: LayerOption[]
  nls: typeof texts
  /** The stored record, and its layer. Without a record, this is a new row for the first layer. */
  record?: LayerRecord
  option?: LayerOption
  /** Whether the layer is no longer on the map. */
  isMissing?: boolean
}

/** The controls of one table row, and the record that it is saved as. */
export default class LayerRow extends Control<{ change: [] }> {
  readonly selectNode = make('select', 'kesto-input')
  readonly labelNode = make('input', 'kesto-input')
  readonly refreshBox: CheckBox
  readonly imageNode = make('div')
  /** Undefined if the layer isn't on the map, or can't be shown now. */
  option: LayerOption | undefined
  #record: LayerRecord
  #nls: typeof texts

  constructor({ options, nls, record: stored, option, isMissing }: Options) {
    super()
    this.#nls = nls
    const record = stored && option ? updateRecord(stored, option) : stored
    this.selectNode.ariaLabel = nls.layerName
    this.labelNode.ariaLabel = nls.layerLabel
    this.selectNode.append(...options.map(({ title }, index) => new Option(title, String(index))))
    this.refreshBox = this.own(
      new CheckBox({ checked: record?.refresh ?? false, onChange: () => this.emit('change') }),
    )
    this.refreshBox.boxNode.ariaLabel = nls.layerRefresh
    this.option = record ? option : options[0]
    this.#record = record ?? createRecord(this.option!)
    const { layer: title } = this.#record
    if (!this.option)
      this.selectNode.prepend(isMissing ? missingLayerOption(title, '') : new Option(title, '', true, true))
    else this.selectNode.value = String(options.indexOf(this.option))
    const { label, layer } = record ?? {}
    // A label that is the same as the layer's name is plain text.
    this.labelNode.value = (label === layer ? label : unescapeLabel(label)) ?? ''
    this.showIcon()
    this.showRefresh()
    this.listen(this.selectNode, 'change', () => {
      this.option = options[Number(this.selectNode.value)]
      // A layer that isn't on the map can't be selected again.
      this.selectNode.querySelector('option[value=""]')?.remove()
      // If the author returns to the stored layer, its record is as it was.
      if (this.option) this.#record = record && this.option === option ? record : createRecord(this.option)
      this.showIcon()
      this.showRefresh()
    })
  }

  get symbolData(): SymbolData | undefined {
    return this.#record.symbolData
  }

  setSymbol(symbolData: SymbolData): void {
    this.#record = { ...this.#record, ...createIconData(symbolData), symbolData }
    this.showIcon()
  }

  getRecord(): LayerRecord {
    const { value } = this.labelNode
    const { layer } = this.#record
    const label = (value !== layer && value.includes('<') ? sanitizeHTML(value) : value) || layer
    return { ...this.#record, label, refresh: this.refreshBox.getValue() }
  }

  private showIcon(): void {
    const markup = getIconMarkup(this.#record)
    const drawing = drawIcon(this.symbolData?.icon, sizes.table)
    if (markup) showMarkup(drawing, markup)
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
function updateRecord(
  record: LayerRecord,
  { title, layer: { id, url, parentLayerID } }: LayerOption,
): LayerRecord {
  const label = record.label === record.layer ? title : record.label
  const isMoved = !!url && !isSameUrl(url, record.url)
  return {
    ...record,
    layer: title,
    label,
    id,
    ...(isMoved && { url }),
    ...(parentLayerID && { parentLayerID }),
  }
}

function createRecord(option: LayerOption): LayerRecord {
  const symbolData = getDefaultSymbolData(option)
  const { title, layer } = option
  return { layer: title, label: title, refresh: false, ...layer, symbolData, ...createIconData(symbolData) }
}

/** The HTML of the icon: for the panel, and for the legend of the clusters. */
function createIconData({ icon }: SymbolData): Pick<LayerRecord, 'panelImageData' | 'imageData'> {
  return {
    panelImageData: drawIcon(icon, sizes.panel).outerHTML,
    imageData: drawIcon(icon, sizes.table).innerHTML || '<div></div>',
  }
}
