import SettingForm from 'kesto/SettingForm'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<{ showLabels?: boolean }, typeof texts> {
  static override baseClass = 'kesto-widget-timeslider-setting'

  showLabelsBox = this.bound('showLabels', this.checkBox('showLabelsBox', 'showLayerLabels'))
}
