import type CheckBox from 'kesto/controls/CheckBox'
import SettingForm from 'kesto/SettingForm'
import type { LayerListConfig, MenuSwitches } from '../LayerListConfig'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<LayerListConfig, typeof texts> {
  static override baseClass = 'kesto-widget-layerList-setting'

  showLegend = this.bound('showLegend', this.checkBox('showLegend'))
  zoomto = this.menuSwitch('ZoomTo', 'zoomto')
  transparency = this.menuSwitch('Transparency', 'transparency')
  controlPopup = this.menuSwitch('EnableOrDisablePopup', 'controlPopup')
  moveupDown = this.menuSwitch('MoveupOrMovedown', 'moveupDown', 'moveUpAndDown')
  table = this.menuSwitch('OpenAttributeTable', 'table', 'attributeTable')
  url = this.menuSwitch('DescriptionOrShowItemDetailsOrDownload', 'url')

  private menuSwitch(name: keyof MenuSwitches, place: string, text?: keyof typeof texts): CheckBox {
    return this.bound(`contextMenu.${name}`, this.checkBox(place, text), {
      // If the configuration has no menu options, all are on.
      show: (isOn) => !this.config.contextMenu || isOn === true,
    })
  }
}
