import type StreamLayer from 'corvane/layers/StreamLayer'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import BaseWidgetSetting, { type SettingOptions } from 'kesto/BaseWidgetSetting'
import SymbolPicker from 'kesto/controls/SymbolPicker'
import { buildFilterInfoFromString } from '../FilterUtil'
import type { FilterEntry, StreamLayerEntry } from '../StreamConfig'
import FilterConfigPopup from './FilterConfigPopup'
import type texts from './nls/strings.json'
import template from './StreamSetting.html?raw'
import { getStreamLayerName } from './utils'

interface Options extends SettingOptions {
  streamLayer: StreamLayer
  /** Undefined for a layer that is set up for the first time. */
  saved?: StreamLayerEntry
}

/** Sets what users can do with one stream layer. */
export default class StreamSetting extends BaseWidgetSetting<typeof texts> {
  static override baseClass = 'kesto-widget-stream-layer-setting'
  static override templateString = template

  declare streamLayer: StreamLayer
  declare saved?: StreamLayerEntry
  private startStop = this.checkBox('startStopStream', 'startStopStream', { checked: true })
  private clear = this.checkBox('clearStream', 'clearStream', { checked: true })
  private drawPrevious = this.checkBox('drawPrevious')
  private spatialFilter = this.checkBox('spatialFilter', 'spatialFilter', { checked: true })
  private mapExtentFilter = this.checkBox('limitMapExtent')
  private drawExtentFilter = this.checkBox('limitDrawExtent')
  private attrFilter = this.checkBox('attributeFilter')
  private symbolPicker = this.own(
    new SymbolPicker(
      { type: 'fill', symbol: fromJson(this.saved?.drawSymbol) },
      this.attached('symbolPicker'),
    ),
  )
  /** The stored symbol until the user changes it, because the picker rounds widths and colors. */
  private drawSymbol?: SymbolJSON = this.saved?.drawSymbol
  private filterList?: FilterEntry[] = this.saved ? this.saved.filterList : []

  constructor(options: Options) {
    super(options)
    const { originalTrackPoints } = this.streamLayer
    this.drawPrevious.setValue(originalTrackPoints > 1)
    // A layer that shows only the latest positions has no previous ones to offer.
    this.drawPrevious.setStatus(originalTrackPoints !== 1)
    this.symbolPicker.on('change', (symbol) => (this.drawSymbol = symbol.toJson()))
    for (const box of [this.spatialFilter, this.drawExtentFilter, this.attrFilter])
      box.onChange = () => this.updateVisibility()
    this.listen(this.attached('filterIcon'), 'click', () => this.editFilters())
    if (this.saved) this.show(this.saved)
    else this.inheritFilter()
    this.updateVisibility()
  }

  override getConfig(): StreamLayerEntry {
    const { drawSymbol: _, ...stored } = this.saved ?? {}
    const [mapExtentFilter, drawExtentFilter] = [this.mapExtentFilter, this.drawExtentFilter].map((box) =>
      box.getValue(),
    ) as [boolean, boolean]
    return {
      ...stored,
      layerId: this.streamLayer.id,
      title: this.streamLayer.title,
      url: this.streamLayer.url!,
      layerName: this.saved ? (this.saved.layerName ?? '') : getStreamLayerName(this.streamLayer.url!),
      startStop: this.startStop.getValue(),
      clear: this.clear.getValue(),
      drawPrevious: this.drawPrevious.getValue(),
      spatialFilter: this.spatialFilter.getValue() && (mapExtentFilter || drawExtentFilter),
      mapExtentFilter,
      drawExtentFilter,
      attrFilter: this.attrFilter.getValue(),
      ...(this.filterList && { filterList: this.filterList }),
      ...(drawExtentFilter && { drawSymbol: this.drawSymbol ?? this.symbolPicker.getSymbol()?.toJson() }),
    }
  }

  private show(saved: StreamLayerEntry): void {
    for (const key of [
      ...(['startStop', 'clear', 'drawPrevious', 'spatialFilter'] as const),
      ...(['mapExtentFilter', 'drawExtentFilter', 'attrFilter'] as const),
    ])
      this[key].setValue(saved[key])
  }

  /** Offers the layer's filter from the web map, so that users can turn it off. */
  private inheritFilter(): void {
    const where = this.streamLayer.getDefinitionExpression()
    const entry = where && buildFilterInfoFromString(this.streamLayer, where, this.nls.newFilter)
    if (!entry) return
    this.filterList = [entry]
    this.attrFilter.check()
    this.attrFilter.setStatus(false)
  }

  private updateVisibility(): void {
    this.attached('areasNode').hidden = !this.spatialFilter.getValue()
    this.symbolPicker.domNode.hidden = !this.drawExtentFilter.getValue()
    const filterIcon = this.attached<HTMLButtonElement>('filterIcon')
    filterIcon.disabled = !this.attrFilter.getValue()
    filterIcon.classList.toggle('kesto-state-disabled', filterIcon.disabled)
  }

  private editFilters(): void {
    const { nls, streamLayer, filterList = [] } = this
    const popup = new FilterConfigPopup({ titleLabel: nls.configFilter, nls, streamLayer, filterList })
    popup.on('ok', (edited: FilterEntry[]) => {
      this.filterList = edited
      popup.close()
    })
    popup.on('cancel', () => popup.close())
  }
}
