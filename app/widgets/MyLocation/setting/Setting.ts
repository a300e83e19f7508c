import type { LocateButtonOptions } from 'corvane/controls/LocateButton'
import type CheckBox from 'kesto/controls/CheckBox'
import SettingForm from 'kesto/SettingForm'
import type NumberBox from 'toolkit/NumberBox'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  locateButton?: LocateButtonOptions
}

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-mylocation-setting'

  // With a timeout of 0 or less, locating would always fail.
  timeout = this.bound('locateButton.geolocationOptions.timeout', this.positive('timeout', 'timeout', 1), {
    show: (milliseconds) => milliseconds || undefined,
    store: Math.trunc,
  })
  scale = this.bound('locateButton.scale', this.positive('scale', 'zoomScale'), {
    show: (scale) => scale || undefined,
  })
  highlightLocation = this.usuallyOn('highlightLocation')
  useTracking = this.usuallyOn('useTracking')

  private positive(place: string, text: keyof typeof texts, min?: number): NumberBox {
    return this.numberBox(place, text, {
      required: true,
      min,
      invalidMessage: this.nls.warning,
      validator: (value) => Number(value) > 0,
    })
  }

  private usuallyOn(name: 'highlightLocation' | 'useTracking'): CheckBox {
    return this.bound(`locateButton.${name}`, this.checkBox(name), {
      show: (isOn) => isOn === undefined || !!isOn,
    })
  }
}
