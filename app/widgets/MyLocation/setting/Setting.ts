import type { LocateButtonOptions } from 'corvane/controls/LocateButton'
import BaseWidgetSetting, { type EditedConfig } from 'kesto/BaseWidgetSetting'
import Message from 'kesto/controls/Message'

interface Config extends Record<string, unknown> {
  locateButton?: LocateButtonOptions
}

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-mylocation-setting'

  declare config: Config
  timeout = this.attached<HTMLInputElement>('timeout')
  scale = this.attached<HTMLInputElement>('scale')
  highlightLocation = this.checkBox('highlightLocation')
  useTracking = this.checkBox('useTracking')

  override startup(): void {
    super.startup()
    this.setConfig(this.config)
  }

  override setConfig(config: Config): void {
    this.config = config
    const { geolocationOptions, scale, highlightLocation, useTracking } = config.locateButton ?? {}
    if (geolocationOptions?.timeout) this.timeout.value = String(geolocationOptions.timeout)
    if (scale) this.scale.value = String(scale)
    this.highlightLocation.setValue(highlightLocation === undefined || !!highlightLocation)
    this.useTracking.setValue(useTracking === undefined || !!useTracking)
  }

  override getConfig(): EditedConfig {
    const timeout = Math.trunc(this.timeout.valueAsNumber)
    const scale = this.scale.valueAsNumber
    // A field that holds no number has NaN; nobody can be found in no time or less.
    if (!(timeout > 0 && scale > 0)) {
      new Message({ message: String(this.nls['warning']) })
      return false
    }
    const { locateButton } = this.config
    this.config.locateButton = {
      ...locateButton,
      geolocationOptions: { ...locateButton?.geolocationOptions, timeout },
      highlightLocation: this.highlightLocation.getValue(),
      useTracking: this.useTracking.getValue(),
      scale,
    }
    return this.config
  }
}
