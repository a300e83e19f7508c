import type { ScalebarOptions } from 'corvane/controls/Scalebar'
import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import type RadioBtn from 'kesto/controls/RadioBtn'
import portalUtils from 'kesto/portalUtils'

interface Config extends Record<string, unknown> {
  scalebar?: ScalebarOptions
}

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-scalebar-setting'

  declare config: Config
  private units = {
    english: this.choice('english', 'unit'),
    metric: this.choice('metric', 'unit'),
    dual: this.choice('dual', 'unit'),
  }
  private styles = { line: this.choice('line', 'style'), ruler: this.choice('ruler', 'style') }
  #selectUnit = ''
  #selectStyle = ''
  /** Counts the configurations shown; the portal's answer for an earlier one is dropped. */
  #edition = 0

  get selectUnit(): string {
    return this.#selectUnit
  }

  set selectUnit(unit: string) {
    if (unit === this.#selectUnit) return
    this.#selectUnit = unit
    this._updateUnit()
  }

  get selectStyle(): string {
    return this.#selectStyle
  }

  set selectStyle(style: string) {
    if (style === this.#selectStyle) return
    this.#selectStyle = style
    this._updateStyle()
  }

  override startup(): void {
    super.startup()
    this.setConfig(this.config)
  }

  override setConfig(config: Config): void {
    this.config = config
    void this.fill(config.scalebar ?? {})
  }

  override getConfig(): Config {
    const { selectUnit: scalebarUnit, selectStyle: scalebarStyle } = this
    this.config.scalebar = { ...this.config.scalebar, scalebarUnit, scalebarStyle }
    return this.config
  }

  /** A configuration that doesn't say both is shown with the portal's units. */
  private async fill({ scalebarUnit, scalebarStyle }: ScalebarOptions): Promise<void> {
    const edition = ++this.#edition
    this.#selectUnit = this.#selectStyle = ''
    let unit = scalebarUnit
    if (!unit || !scalebarStyle) {
      const units = await portalUtils.getUnits(this.appConfig.portalUrl ?? '')
      if (edition !== this.#edition) return
      unit = units === 'english' ? 'english' : 'metric'
    }
    // What the user chose in the meantime stays.
    this.selectUnit ||= unit
    this.selectStyle ||= scalebarStyle || 'line'
  }

  _updateUnit(): void {
    const { english, metric, dual } = this.units
    const button = { metric, dual }[this.#selectUnit] ?? english
    if (!button.checked) button.check()
    // Two bars are always lines.
    this.attached('rulerNode').hidden = button === dual
  }

  _updateStyle(): void {
    const { line, ruler } = this.styles
    const button = this.#selectStyle === 'ruler' ? ruler : line
    if (!button.checked) button.check()
  }

  private choice(name: string, group: 'unit' | 'style'): RadioBtn {
    return this.radioButton(`${name}Node`, name, group, () => {
      if (group === 'unit') this.selectUnit = name
      else this.selectStyle = name
      if (name === 'dual') this.selectStyle = 'line'
    })
  }
}
