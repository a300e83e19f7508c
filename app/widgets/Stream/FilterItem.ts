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
  /** Of those that exclude each other; none for a filter that is alone. */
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

/** A filter that can be chosen for a stream, with a form for the values that it leaves open. */
export default class FilterItem extends Control {
  option: FilterOption
  askForValues: boolean
  private streamLayer: StreamLayer
  private isAlone: boolean
  private filterSection = this.attached('filterSection')
  private attrFilterParams = this.own(new FilterParameters({}, this.attached('attrFilterParams')))

  constructor({ streamLayer, config, nls, group, checked }: Options) {
    super({ template, texts: nls, baseClass: 'kesto-widget-stream-filterItem' })
    this.streamLayer = streamLayer
    this.isAlone = !group
    this.askForValues = new FilterUtils().isAskForValues(config.filterInfo!)
    this.attrFilterParams.build(streamLayer.url!, JSON.parse(streamLayer._json), config.filterInfo)
    this.option = this.own(new FilterOption({ label: config.name, group, checked })).placeAt(this, 'first')
    this.option.on('change', (isChosen) => this._checkBoxChange(isChosen))
    this.listen(this.filterSection, 'submit', (event) => {
      event.preventDefault()
      this._applyFilter()
    })
  }

  unCheck(): void {
    this.option.uncheck()
  }

  _checkBoxChange(isChosen: boolean): void {
    this.filterSection.hidden = !isChosen || !this.askForValues
    if (isChosen && !this.askForValues) this._applyFilter()
    // The form may open below the panel's edge.
    if (isChosen) this.domNode.scrollIntoView({ block: 'nearest' })
    // Of several, the one chosen instead brings its own.
    if (!isChosen && this.isAlone) this.streamLayer.setDefinitionExpression(null)
  }

  /** An answer that is missing says so itself. */
  _applyFilter(): void {
    const where = this.attrFilterParams.getFilterExpr()
    if (!where) return
    this.streamLayer.setDefinitionExpression(where)
    this.streamLayer.clear()
  }
}
