import type StreamLayer from 'corvane/layers/StreamLayer'
import FilterParameters from 'kesto/controls/FilterParameters'
import FilterUtils from 'kesto/filterUtils'
import Control from 'toolkit/Control'
import FilterOption from './FilterOption'
import type texts from './nls/strings.json'
import type { FilterEntry } from './StreamConfig'

interface Options {
  streamLayer: StreamLayer
  config: FilterEntry
  nls: typeof texts
  /** The group of filters of which only one can be selected. Undefined for a single filter. */
  group?: string
  /** Whether the layer has this filter already. */
  checked: boolean
}

const template = `
<div>
  <form class="filterSection" hidden data-attach-point="filterSection">
    <div data-attach-point="attrFilterParams"></div>
    <button type="submit" class="kesto-btn">\${applyAttrFilter}</button>
  </form>
</div>`

/** A filter that users can select for a stream, with a form for the values that it asks for. */
export default class FilterItem extends Control {
  option: FilterOption
  askForValues: boolean
  private streamLayer: StreamLayer
  private isSingle: boolean
  private filterSection = this.attached('filterSection')
  private attrFilterParams = this.own(new FilterParameters({}, this.attached('attrFilterParams')))

  constructor({ streamLayer, config, nls, group, checked }: Options) {
    super({ template, texts: nls, baseClass: 'kesto-widget-stream-filterItem' })
    this.streamLayer = streamLayer
    this.isSingle = !group
    this.askForValues = new FilterUtils().isAskForValues(config.filterInfo!)
    this.attrFilterParams.build(streamLayer.url!, JSON.parse(streamLayer._json), config.filterInfo)
    this.option = this.own(new FilterOption({ label: config.name, group, checked })).placeAt(this, 'first')
    this.option.on('change', (isSelected) => this._checkBoxChange(isSelected))
    this.listen(this.filterSection, 'submit', (event) => {
      event.preventDefault()
      this._applyFilter()
    })
  }

  unCheck(): void {
    this.option.uncheck()
  }

  _checkBoxChange(isSelected: boolean): void {
    this.filterSection.hidden = !isSelected || !this.askForValues
    if (isSelected && !this.askForValues) this._applyFilter()
    // The form may open below the visible part of the panel.
    if (isSelected) this.domNode.scrollIntoView({ block: 'nearest' })
    // In a group, the newly selected filter replaces this one.
    if (!isSelected && this.isSingle) this.streamLayer.setDefinitionExpression(null)
  }

  /** Applies the filter, unless a value is missing. The form then shows that itself. */
  _applyFilter(): void {
    const where = this.attrFilterParams.getFilterExpr()
    if (!where) return
    this.streamLayer.setDefinitionExpression(where)
    this.streamLayer.clear()
  }
}
