import type { LocateButtonOptions } from 'corvane/controls/LocateButton'
import BaseWidgetSetting, { type EditedConfig } from 'kesto/BaseWidgetSetting'
import Message from 'kesto/controls/Message'
import ValidationTextBox from 'toolkit/ValidationTextBox'

interface Config extends Record<string, unknown> {
  locateButton?: LocateButtonOptions
}

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-mylocation-setting'

  declare config: Config
  // Nobody can be found in no time or less.
  timeout = this.numberBox('timeout', 'timeout', (milliseconds) => milliseconds >= 1)
  scale = this.numberBox('scale', 'zoomScale', (scale) => scale > 0)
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
    const wrong = [this.timeout, this.scale].filter((box) => !box.validate())
    if (wrong.length) {
      // The user is back there once the message is closed.
      wrong[0]!.focus()
      new Message({ message: String(this.nls['warning']) })
      return false
    }
    const timeout = Math.trunc(Number(this.timeout.value))
    const scale = Number(this.scale.value)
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

  private numberBox(place: string, text: string, accepts: (value: number) => boolean): ValidationTextBox {
    const box = new ValidationTextBox(
      {
        required: true,
        label: String(this.nls[text]),
        invalidMessage: String(this.nls['warning']),
        validator: (value) => accepts(Number(value)),
      },
      this.attached(place),
    )
    Object.assign(box.inputNode, { type: 'number', min: '1', step: 'any' })
    return this.own(box)
  }
}
