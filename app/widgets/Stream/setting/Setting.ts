import SimpleTable from 'kesto/controls/SimpleTable'
import SettingForm from 'kesto/SettingForm'
import showMissingLayers from 'kesto/showMissingLayers'
import type { StreamConfig, StreamLayerEntry } from '../StreamConfig'
import type texts from './nls/strings.json'
import StreamSetting from './StreamSetting'
import showSelected from './showSelected'
import { findStreamLayers, getStreamLayerName, getStreamLayers } from './utils'

/** The map's stream layers, next to the settings of the selected one. */
export default class Setting extends SettingForm<StreamConfig, typeof texts> {
  static override baseClass = 'kesto-widget-stream-setting'

  protected override needsMap = true
  streamList = this.own(
    new SimpleTable<StreamSetting>(
      {
        class: 'stream-list-table',
        fields: [{ name: 'name', title: this.nls.name, type: 'text' }],
        toRow: ({ streamLayer }) => ({ name: getStreamLayerName(streamLayer.url!) }),
      },
      this.attached('streamList'),
    ),
  )
  /** Settings for layers that aren't on the map now. They may come back. */
  private unavailableEntries: StreamLayerEntry[] = []
  streamLayers = this.bound('streamLayers', {
    getValue: () => [
      ...this.streamList.getValue().map((setting) => setting.getConfig()),
      ...this.unavailableEntries,
    ],
    setValue: (entries?: StreamLayerEntry[]) => this.showLayers(entries),
  })

  override postCreate(): void {
    super.postCreate()
    showSelected(this.streamList)
  }

  private showLayers(entries: StreamLayerEntry[] = []): void {
    const { map, nls, streamList } = this
    for (const setting of streamList.getValue()) setting.destroy()
    streamList.clear()
    const found = findStreamLayers(map, entries)
    for (const streamLayer of getStreamLayers(map)) {
      const config = entries[found.indexOf(streamLayer)]
      const setting = this.own(new StreamSetting({ map, nls, streamLayer, saved: config }))
      streamList.putEntry(setting.placeAt(this.attached('settingsNode')))
    }
    const [first] = streamList.getRows()
    if (first) streamList.selectRow(first)
    this.unavailableEntries = entries.filter((_, index) => !found[index])
    const missing = entries.filter((_, index) => found[index] === undefined)
    const names = missing.map(({ layerName, layerId }) => layerName || layerId)
    const node = this.attached('missingLayersNode')
    showMissingLayers(node, names, () => {
      this.unavailableEntries = this.unavailableEntries.filter((entry) => !missing.includes(entry))
      showMissingLayers(node, [])
    })
  }
}
