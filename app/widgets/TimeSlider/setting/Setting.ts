import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import CheckBox from 'kesto/controls/CheckBox'

interface Config extends Record<string, unknown> {
  showLabels?: boolean
}

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-timeslider-setting'

  declare config: Config
  showLabelsBox = this.own(
    new CheckBox({ label: String(this.nls['showLayerLabels']) }, this.attached('showLabelsBox')),
  )

  override startup(): void {
    super.startup()
    this.setConfig(this.config)
  }

  override setConfig(config: Config): void {
    this.config = config
    this.showLabelsBox.setValue(config.showLabels)
  }

  override getConfig(): Config {
    this.config.showLabels = this.showLabelsBox.getValue()
    return this.config
  }
}
