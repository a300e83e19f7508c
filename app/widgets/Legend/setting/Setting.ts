import type { LegendOptions } from 'corvane/controls/Legend'
import BaseWidgetSetting from 'kesto/BaseWidgetSetting'

interface Config extends Record<string, unknown> {
  legend?: LegendOptions
}

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-legend-setting'

  declare config: Config
  selectArrangement = this.attached<HTMLSelectElement>('selectArrangement')
  autoUpdate = this.checkBox('autoUpdate')
  respectCurrentMapScale = this.checkBox('respectCurrentMapScale')

  override startup(): void {
    super.startup()
    this.setConfig(this.config)
  }

  override setConfig(config: Config): void {
    this.config = config
    const { arrangement, autoUpdate, respectCurrentMapScale } = config.legend ?? {}
    if (arrangement !== undefined) this.selectArrangement.value = String(arrangement)
    this.autoUpdate.setValue(autoUpdate === true)
    this.respectCurrentMapScale.setValue(respectCurrentMapScale === true)
  }

  override getConfig(): Config {
    this.config.legend = {
      ...this.config.legend,
      arrangement: Number(this.selectArrangement.value),
      autoUpdate: this.autoUpdate.getValue(),
      respectCurrentMapScale: this.respectCurrentMapScale.getValue(),
    }
    return this.config
  }
}
