import SettingForm from 'kesto/SettingForm'

export default class Setting extends SettingForm<{ configText?: string }> {
  static override baseClass = 'kesto-widget-demo-setting'

  textNode = this.bound('configText', this.attached<HTMLInputElement>('textNode'))
}
