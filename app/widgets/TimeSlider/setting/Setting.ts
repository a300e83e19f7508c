import SettingForm from 'kesto/SettingForm'

export default class Setting extends SettingForm<{ showLabels?: boolean }> {
  static override baseClass = 'kesto-widget-timeslider-setting'

  showLabelsBox = this.bound('showLabels', this.checkBox('showLabelsBox', 'showLayerLabels'))
}
