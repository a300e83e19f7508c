import type ImageServiceLayerMixin from 'corvane/layers/ImageServiceLayerMixin'
import whenLoaded from 'corvane/layers/whenLoaded'
import ImageServiceMeasureTool, { type MeasureUnits } from 'corvane/toolbars/ImageServiceMeasureTool'
import CheckBox from 'kesto/controls/CheckBox'
import SettingForm from 'kesto/SettingForm'
import usual from '../config.json'
import type { ImageMeasurementConfig } from '../Widget'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<ImageMeasurementConfig, typeof texts> {
  static override baseClass = 'kesto-widget-ImageMeasurement-setting'
  static override usual = usual

  declare usual: typeof usual

  /** What can be measured, by the titles of the layers. */
  _supportedOperationMap: Record<string, string[]> = {}
  _supportedUnits: MeasureUnits | null = null
  _hasSupportedLayer = false
  #operations = new Map<string, CheckBox>()

  mapLayerSelect = this.attached<HTMLSelectElement>('mapLayerSelect')
  popupCheckbox = this.bound(
    'ImageMeasurement.displayMeasureResultInPopup',
    this.checkBox('popupCheckbox', 'displayMeasureResultInPopup'),
    { show: (isOn) => isOn === true },
  )
  angularUnitSelect = this.choiceOf('angularUnit', 'angularUnitSelect')
  linearUnitSelect = this.choiceOf('linearUnit', 'linearUnitSelect')
  areaUnitSelect = this.choiceOf('areaUnit', 'areaUnitSelect')
  private layer = this.choiceOf('layerTitle', 'mapLayerSelect')
  displayOperationSelect = this.bound('ImageMeasurement.displayOperations', {
    getValue: () => [...this.#operations].flatMap(([value, box]) => (box.getValue() ? value : [])),
    setValue: (chosen?: string[]) => this.select(chosen),
  })

  override postCreate(): void {
    super.postCreate()
    this.listen(this.mapLayerSelect, 'change', () => this._populateOperations())
  }

  protected override complete(config: ImageMeasurementConfig) {
    const ImageMeasurement = { ...this.usual.ImageMeasurement, ...config.ImageMeasurement }
    return async () => {
      await this._populateLayers()
      this._populateUnitDropdowns()
      this.layer.setValue(ImageMeasurement.layerTitle)
      this._populateOperations()
      return { ...config, ImageMeasurement }
    }
  }

  /** Of a page that shows nothing, all that was stored stays. */
  override getConfig(): ImageMeasurementConfig | false {
    return this._hasSupportedLayer ? super.getConfig() : this.config
  }

  async _populateLayers(): Promise<void> {
    this._supportedOperationMap = {}
    this._supportedUnits = null
    this.mapLayerSelect.replaceChildren()
    const entries = this.map?.itemInfo?.itemData?.operationalLayers ?? []
    // One that can't be read has nothing to measure in.
    const layers = await Promise.all(
      entries.map(({ layerObject }) => layerObject && whenLoaded(layerObject).catch(() => undefined)),
    )
    for (const [index, { title = '' }] of entries.entries()) {
      const layer = layers[index] as ImageServiceLayerMixin | undefined
      if (!layer?.mensurationCapabilities) continue
      const tool = new ImageServiceMeasureTool({ map: this.map, layer })
      this.mapLayerSelect.append(new Option(title, title))
      this._supportedOperationMap[title] = tool.getSupportedMeasureOperations()
      this._supportedUnits ??= tool.getSupportedUnits()
    }
    // The chosen one stays so, with its operations, while its service is away or the map lacks it.
    const { layerTitle, displayOperations } = this.config.ImageMeasurement ?? {}
    if (layerTitle && !this._supportedOperationMap[layerTitle]) {
      this.mapLayerSelect.append(new Option(layerTitle, layerTitle))
      this._supportedOperationMap[layerTitle] = displayOperations ?? []
    }
    this._hasSupportedLayer = !!this._supportedUnits
    const section = this.attached('searchesSection')
    section.hidden = !this._hasSupportedLayer
    section.classList.toggle('settingsHidden', !this._hasSupportedLayer)
    this.attached('errorSection').textContent = this._hasSupportedLayer ? '' : this.nls.errorSectionMeasage
  }

  /** Those of the first layer hold for all. */
  _populateUnitDropdowns(): void {
    const { linearUnits = [], angularUnits = [], areaUnits = [] } = this._supportedUnits ?? {}
    const lists = {
      linearUnitSelect: linearUnits,
      angularUnitSelect: angularUnits,
      areaUnitSelect: areaUnits,
    }
    for (const [place, units] of Object.entries(lists)) {
      const labels = this.nls.unitLabel as Record<string, string>
      this.attached(place).replaceChildren(...units.map((unit) => new Option(labels[unit] ?? unit, unit)))
    }
  }

  /** What the chosen layer's service can measure; all of it is on unless the configuration names some. */
  _populateOperations(): void {
    this._clearOperations()
    this._addOptions(this._supportedOperationMap[this.mapLayerSelect.value] ?? [])
    this.select(this.config.ImageMeasurement?.displayOperations)
  }

  _clearOperations(): void {
    for (const box of this.#operations.values()) box.destroy()
    this.#operations.clear()
  }

  _addOptions(values: string[]): void {
    const labels = this.nls.operationLabel as Record<string, string>
    for (const value of values) {
      const box = this.own(new CheckBox({ checked: true, text: labels[value] ?? value }))
      box.placeAt(this.attached('displayOperationSelect'))
      this.#operations.set(value, box)
    }
  }

  private select(chosen?: string[] | null): void {
    for (const [value, box] of this.#operations) box.setValue(!chosen?.length || chosen.includes(value))
  }

  /** A drop-down list that stays where it is when it lacks the value that is stored. */
  private choiceOf(name: string, place: string) {
    const select = this.attached<HTMLSelectElement>(place)
    const hasOption = (value: unknown) => [...select.options].some((option) => option.value === value)
    return this.bound(`ImageMeasurement.${name}`, {
      getValue: () => select.value,
      setValue: (value?: string) => {
        if (hasOption(value)) select.value = value!
      },
    })
  }
}
