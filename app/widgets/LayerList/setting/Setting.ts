import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import type { LayerListConfig } from '../LayerListConfig'

/** What each of the menu's boxes switches. */
const switches = {
  zoomto: 'ZoomTo',
  transparency: 'Transparency',
  controlPopup: 'EnableOrDisablePopup',
  moveupDown: 'MoveupOrMovedown',
  table: 'OpenAttributeTable',
  url: 'DescriptionOrShowItemDetailsOrDownload',
} as const

type Box = keyof typeof switches

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-layerList-setting'

  declare config: LayerListConfig
  showLegend = this.checkBox('showLegend')
  zoomto = this.checkBox('zoomto')
  transparency = this.checkBox('transparency')
  controlPopup = this.checkBox('controlPopup')
  moveupDown = this.checkBox('moveupDown', 'moveUpAndDown')
  table = this.checkBox('table', 'attributeTable')
  url = this.checkBox('url')

  override startup(): void {
    super.startup()
    this.setConfig(this.config)
  }

  override setConfig(config: LayerListConfig): void {
    this.config = config
    this.showLegend.setValue(config.showLegend)
    // A configuration that says nothing of the menu offers all of it.
    for (const [box, name] of this.boxes) this[box].setValue(!config.contextMenu || config.contextMenu[name])
  }

  override getConfig(): LayerListConfig {
    this.config.showLegend = this.showLegend.getValue()
    this.config.contextMenu ??= {}
    for (const [box, name] of this.boxes) this.config.contextMenu[name] = this[box].getValue()
    return this.config
  }

  private get boxes() {
    return Object.entries(switches) as [Box, (typeof switches)[Box]][]
  }
}
