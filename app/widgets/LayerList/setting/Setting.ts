/*
 * Connects each checkbox of the settings page to a path in the layer list's configuration. The
 * connections are made in field initializers, which run after the base class's constructor has
 * finished.
 */
import type CheckBox from 'kesto/controls/CheckBox'
import SettingForm from 'kesto/SettingForm'
import type { LayerListConfig, MenuOptions } from '../LayerListConfig'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<LayerListConfig, typeof texts> {
  static override baseClass = 'kesto-widget-layerList-setting'

  showLegend = this.bound('showLegend', this.checkBox('showLegend'))
  zoomto = this.menuCheckBox('ZoomTo', 'zoomto')
  transparency = this.menuCheckBox('Transparency', 'transparency')
  controlPopup = this.menuCheckBox('EnableOrDisablePopup', 'controlPopup')
  moveupDown = this.menuCheckBox('MoveupOrMovedown', 'moveupDown', 'moveUpAndDown')
  table = this.menuCheckBox('OpenAttributeTable', 'table', 'attributeTable')
  url = this.menuCheckBox('DescriptionOrShowItemDetailsOrDownload', 'url')

  /**
   * The name becomes a path such as "contextMenu.ZoomTo", so it must match the saved
   * configuration. Once a contextMenu exists, an option missing from it is shown as off.
   */
  private menuCheckBox(name: keyof MenuOptions, attachPoint: string, text?: keyof typeof texts): CheckBox {
    return this.bound(`contextMenu.${name}`, this.checkBox(attachPoint, text), {
      // If the configuration has no menu options, all are on.
      show: (isOn) => !this.config.contextMenu || isOn === true,
    })
  }
}
