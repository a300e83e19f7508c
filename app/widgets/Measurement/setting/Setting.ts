import SettingForm from 'kesto/SettingForm'
import { type MeasurementConfig, setUnits } from '../defaultUnits'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  measurement?: MeasurementConfig
}

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-measurement-setting'

  selectAreaUnit = this.bindUnitSelect('defaultAreaUnit', 'selectAreaUnit')
  selectLengthUnit = this.bindUnitSelect('defaultLengthUnit', 'selectLengthUnit')

  protected override complete(config: Config) {
    config.measurement ??= {}
    const { measurement } = config
    if (measurement.defaultAreaUnit && measurement.defaultLengthUnit) return config
    return async () => {
      await setUnits(measurement, this.appConfig?.portalUrl)
      return config
    }
  }

  private bindUnitSelect(name: string, attachPoint: string): HTMLSelectElement {
    // A unit that isn't in the list stays configured until the author selects another one.
    const store = (unit: string) => unit || undefined
    return this.bound(`measurement.${name}`, this.attached<HTMLSelectElement>(attachPoint), { store })
  }
}
