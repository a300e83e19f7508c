import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import { type MeasurementConfig, setUnits } from '../defaultUnits'

interface Config extends Record<string, unknown> {
  measurement?: MeasurementConfig
}

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-measurement-setting'

  declare config: Config
  selectAreaUnit = this.attached<HTMLSelectElement>('selectAreaUnit')
  selectLengthUnit = this.attached<HTMLSelectElement>('selectLengthUnit')

  override startup(): void {
    super.startup()
    this.setConfig(this.config)
  }

  override setConfig(config: Config): void {
    this.config = config
    config.measurement ??= {}
    const { measurement } = config
    const show = () => {
      if (config !== this.config) return
      this.selectAreaUnit.value = measurement.defaultAreaUnit ?? ''
      this.selectLengthUnit.value = measurement.defaultLengthUnit ?? ''
    }
    show()
    void setUnits(measurement, this.appConfig?.portalUrl).then(show)
  }

  override getConfig(): Config {
    const defaultAreaUnit = this.selectAreaUnit.value
    const defaultLengthUnit = this.selectLengthUnit.value
    // Empty until the portal has said its units.
    if (defaultAreaUnit && defaultLengthUnit)
      Object.assign(this.config.measurement!, { defaultAreaUnit, defaultLengthUnit })
    return this.config
  }
}
