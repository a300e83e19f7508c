/*
 * Offers one check box for each distinct layer title of the web map, and turns the ticked ones
 * into a comma-separated text again. The boxes exist only after startup, so getSelected returns an
 * empty text before that.
 */
import type { WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import CheckBox from 'kesto/controls/CheckBox'
import EntryEditor from 'kesto/EntryEditor'
import parseTitles from '../parseTitles'
import type SettingTexts from './SettingTexts'

interface Options extends SettingOptions {
  /** The titles of layers, separated by commas. */
  selected?: string
}

/** Lets the author select layers of the web map by their titles. */
export default class WeatherLayerChooser extends EntryEditor<SettingTexts> {
  static override baseClass = 'kesto-setting-rows'

  declare selected?: string
  private boxes = new Map<string, CheckBox>()

  constructor(options: Options) {
    super(options)
  }

  override startup(): void {
    super.startup()
    const { operationalLayers = [] } = (this.map.itemInfo?.itemData ?? {}) as WebMapJSON
    // Layers without a title are skipped, and layers that share a title share one box.
    const titles = [...new Set(operationalLayers.flatMap(({ title }) => title || []))]
    const selected = parseTitles(this.selected ?? '', titles)
    for (const title of titles) {
      const box = new CheckBox({ text: title, checked: selected.includes(title) })
      this.boxes.set(title, this.own(box).placeAt(this))
    }
    if (!titles.length) this.domNode.textContent = this.nls.missingLayerInWebMap
    this.allowOk(true)
  }

  getSelected(): string {
    // The titles follow the order of the map's layers, not that of the clicks. A stored title
    // without a box drops out here.
    return [...this.boxes].flatMap(([title, box]) => (box.getValue() ? title : [])).join()
  }
}
