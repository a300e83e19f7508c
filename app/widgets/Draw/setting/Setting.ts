/*
 * Edits the drawing widget's settings: two ordered lists of units, each in its own tab, and a
 * checkbox. Each control is bound to one key of the configuration, so the base form moves the
 * values in and out, and this class only adds a default and limits what is returned.
 */
import TabContainer from 'kesto/controls/TabContainer'
import SettingForm from 'kesto/SettingForm'
import type { DrawConfig } from '../units'
import type texts from './nls/strings.json'
import UnitTable from './UnitTable'
import { listAreaUnits, listDistanceUnits } from './unitEntries'

export default class Setting extends SettingForm<DrawConfig, typeof texts> {
  static override baseClass = 'kesto-widget-draw-setting'

  private distanceTable = this.bound(
    'distanceUnits',
    this.own(new UnitTable(listDistanceUnits(this.nls), this.nls.addDistance, this.nls)),
  )
  private areaTable = this.bound(
    'areaUnits',
    this.own(new UnitTable(listAreaUnits(this.nls), this.nls.addArea, this.nls)),
  )
  isOperationalLayer = this.bound(
    'isOperationalLayer',
    this.checkBox('isOperationalLayer', 'operationalLayer'),
  )

  override startup(): void {
    super.startup()
    const { distance, area } = this.nls
    const tabs = [
      { title: distance, content: this.distanceTable },
      { title: area, content: this.areaTable },
    ]
    this.own(new TabContainer({ tabs, isNested: true }, this.attached('tabs'))).startup()
  }

  protected override complete(config: DrawConfig): DrawConfig {
    // Makes a missing value false in the given object itself, so the checkbox has a definite
    // state.
    config.isOperationalLayer = !!config.isOperationalLayer
    return config
  }

  /** Returns only the widget's own settings. */
  override getConfig(): DrawConfig | false {
    // The base form's result can hold other keys from the stored configuration. A new setting must
    // be named here too, or it won't be saved.
    const { distanceUnits, areaUnits, isOperationalLayer } = super.getConfig() as DrawConfig
    return { distanceUnits, areaUnits, isOperationalLayer }
  }
}
