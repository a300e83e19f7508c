import type { ScalebarOptions } from 'corvane/controls/Scalebar'
import portalUtils from 'kesto/portalUtils'
import SettingForm from 'kesto/SettingForm'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  scalebar?: ScalebarOptions
}

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-scalebar-setting'

  private unit = this.bound('scalebar.scalebarUnit', this.choice('unit', ['english', 'metric', 'dual']))
  private style = this.bound('scalebar.scalebarStyle', this.choice('style', ['line', 'ruler']))

  override postCreate(): void {
    super.postCreate()
    this.unit.on('change', ({ value }) => {
      // Two bars are always lines.
      this.attached('rulerNode').hidden = value === 'dual'
      if (value === 'dual') this.selectStyle = 'line'
    })
  }

  get selectUnit(): string {
    return this.unit.value
  }

  set selectUnit(unit: string) {
    this.unit.value = unit
  }

  get selectStyle(): string {
    return this.style.value
  }

  set selectStyle(style: string) {
    this.style.value = style
  }

  /** What a configuration leaves open is shown as the widget has it. */
  protected override complete({ scalebar = {} }: Config) {
    const whole = { ...scalebar, scalebarStyle: scalebar.scalebarStyle || 'line' }
    if (scalebar.scalebarUnit) return { scalebar: whole }
    return async (): Promise<Config> => {
      const units = await portalUtils.getUnits(this.appConfig.portalUrl ?? '')
      return { scalebar: { ...whole, scalebarUnit: units === 'english' ? 'english' : 'metric' } }
    }
  }
}
