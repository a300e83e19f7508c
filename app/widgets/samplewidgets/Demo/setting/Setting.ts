import SettingForm from 'kesto/SettingForm'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<{ configText?: string }, typeof texts> {
  static override baseClass = 'kesto-widget-demo-setting'

  textNode = this.bound('configText', this.attached<HTMLInputElement>('textNode'))
}
