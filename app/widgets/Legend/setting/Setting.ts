import type { LegendOptions } from 'corvane/controls/Legend'
import SettingForm from 'kesto/SettingForm'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  legend?: LegendOptions
}

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-legend-setting'

  selectArrangement = this.bound(
    'legend.arrangement',
    this.attached<HTMLSelectElement>('selectArrangement'),
    { store: Number },
  )
  autoUpdate = this.bound('legend.autoUpdate', this.checkBox('autoUpdate'))
  respectCurrentMapScale = this.bound(
    'legend.respectCurrentMapScale',
    this.checkBox('respectCurrentMapScale'),
  )
}
