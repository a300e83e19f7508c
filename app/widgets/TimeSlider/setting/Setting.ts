import BaseWidgetSetting from 'kesto/BaseWidgetSetting'

interface Config extends Record<string, unknown> {
  showLabels?: boolean
}

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-timeslider-setting'

  declare config: Config
  showLabelsBox = this.checkBox('showLabelsBox', 'showLayerLabels')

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
