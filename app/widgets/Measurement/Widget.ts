import Measurement from 'corvane/controls/Measurement'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import BaseWidget from 'kesto/BaseWidget'
import { type MeasurementConfig, setUnits } from './defaultUnits'
import type texts from './nls/strings.json'

/** Measures distances and areas on the map, and shows the coordinates of locations. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-measurement'

  override name = 'Measurement'
  declare config: { measurement?: MeasurementConfig }
  /** Null until the units are known. */
  measurement: Measurement | null = null
  _pcDef: Promise<MeasurementConfig> | null = null

  override startup(): void {
    if (this._pcDef) return
    super.startup()
    // Use a copy, so that the saved configuration doesn't change.
    const options = this._processConfig({ ...this.config.measurement })
    this._pcDef = options
    void this.load(
      () => options,
      (config) => this.createControl(config),
    )
  }

  async _processConfig(measurement: MeasurementConfig): Promise<MeasurementConfig> {
    await setUnits(measurement, this.appConfig.portalUrl)
    return measurement
  }

  private createControl(options: MeasurementConfig): void {
    const symbols = ['lineSymbol', 'pointSymbol'].map((name) => [
      name,
      fromJson(options[name] as SymbolJSON | undefined),
    ])
    const measurement = new Measurement(
      { ...options, ...Object.fromEntries(symbols), map: this.map },
      this.attached('measurementDiv'),
    )
    this.measurement = this.own(measurement)
    measurement.startup()
  }

  override onClose(): void {
    this.deactivateTool()
    // Also delete what was drawn with a tool that is no longer active.
    this.measurement?.clearResult()
  }

  override onDeActive(): void {
    this.deactivateTool()
  }

  disableWebMapPopup(): void {
    this.map.setInfoWindowOnClick(false)
  }

  enableWebMapPopup(): void {
    this.map.setInfoWindowOnClick(true)
  }

  private deactivateTool(): void {
    const { measurement } = this
    if (!measurement?.activeTool) return
    measurement.clearResult()
    measurement.setTool(measurement.activeTool, false)
  }
}
