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
  timeout = this.bound(
    'locateButton.geolocationOptions.timeout',
    this.positiveNumberBox('timeout', 'timeout', 1),
    {
      show: (milliseconds) => milliseconds || undefined,
      store: Math.trunc,
    },
  )
  scale = this.bound('locateButton.scale', this.positiveNumberBox('scale', 'zoomScale'), {
    show: (scale) => scale || undefined,
  })
  highlightLocation = this.defaultOnCheckBox('highlightLocation')
  useTracking = this.defaultOnCheckBox('useTracking')

  private positiveNumberBox(attachPoint: string, text: keyof typeof texts, min?: number): NumberBox {
    return this.numberBox(attachPoint, text, {
      required: true,
      min,
      invalidMessage: this.nls.warning,
      validator: (value) => Number(value) > 0,
    })
  }

  private defaultOnCheckBox(name: 'highlightLocation' | 'useTracking'): CheckBox {
    return this.bound(`locateButton.${name}`, this.checkBox(name), {
      show: (isOn) => isOn === undefined || !!isOn,
    })
  }
}
