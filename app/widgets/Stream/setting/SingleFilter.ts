import type StreamLayer from 'corvane/layers/StreamLayer'
import BaseWidgetSetting, { type SettingOptions } from 'kesto/BaseWidgetSetting'
import Filter from 'kesto/controls/Filter'
import type { FilterEntry } from '../StreamConfig'
import type texts from './nls/strings.json'

interface Options extends SettingOptions {
  streamLayer: StreamLayer
  entry: Partial<FilterEntry>
}

const template = `
<div class="kesto-setting-rows">
  <div class="field">
    <span>\${nls.filterName}</span>
    <div data-attach-point="filterName"></div>
  </div>
  <p data-attach-point="readOnlyNode">\${nls.filterReadOnly}</p>
  <div data-attach-point="filterNode"></div>
</div>`

/** Edits one filter. Expressions that haven't loaded yet, or can't be shown, stay unchanged. */
export default class SingleFilter extends BaseWidgetSetting<typeof texts> {
  static override baseClass = 'kesto-widget-stream-single-filter'
  static override templateString = template

  declare streamLayer: StreamLayer
  declare entry: Partial<FilterEntry>
  filterName = this.textBox('filterName', 'filterName', { required: true })
  private filter = this.own(
    new Filter({ enableAskForValues: true, noFilterTip: this.nls.noFilterTip }, this.attached('filterNode')),
  )

  constructor(options: Options) {
    super(options)
    const { filter, filterName, entry, streamLayer } = this
    filterName.value = entry.name || this.nls.newFilter
    this.listen(filterName.inputNode, 'input', () => this.emit('filterNameChanged', filterName.value))
    this.attached('readOnlyNode').hidden = !entry.inherited
    filter.domNode.inert = !!entry.inherited
    filter.startup()
    const layer = JSON.parse(streamLayer._json)
    // The filter shows its own errors.
    if (filter._validatePartsObj(entry.filterInfo))
      filter.buildByFilterObj(streamLayer.url!, structuredClone(entry.filterInfo), layer).catch(() => {})
    else filter.buildByExpr(streamLayer.url!, null, layer).catch(() => {})
  }

  /** Inherited filters can't be edited, so they always count as complete. */
  isComplete(): boolean {
    return !!this.entry.inherited || this.filter.toJson() !== null
  }

  override getConfig(): FilterEntry {
    const { inherited = false, definitionExpression = '', filterInfo = null } = this.entry
    const name = this.filterName.value
    return {
      inherited,
      definitionExpression,
      name,
      filterInfo: inherited ? filterInfo : this.filter.toJson(),
    }
  }
}
