import type { ScalebarOptions } from 'corvane/controls/Scalebar'
import portalUtils from 'kesto/portalUtils'
import SettingForm from 'kesto/SettingForm'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  scalebar?: ScalebarOptions
}

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-scalebar-setting'

  private unit = this.bound(
    'scalebar.scalebarUnit',
    this.createRadioGroup('unit', ['english', 'metric', 'dual']),
  )
  private style = this.bound('scalebar.scalebarStyle', this.createRadioGroup('style', ['line', 'ruler']), {
    show: (style) => style || 'line',
  })

  override postCreate(): void {
    super.postCreate()
    this.unit.on('change', ({ value }) => {
      // With "dual", there are two bars, which are always lines.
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

  /** If no unit is configured, the page shows the portal's. */
  protected override complete(config: Config) {
    const { scalebar } = config
    if (scalebar?.scalebarUnit) return config
    return async (): Promise<Config> => {
      const units = await portalUtils.getUnits(this.appConfig.portalUrl ?? '')
      return { scalebar: { ...scalebar, scalebarUnit: units === 'english' ? 'english' : 'metric' } }
    }
  }
}
