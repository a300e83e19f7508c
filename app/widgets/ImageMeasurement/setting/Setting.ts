import type ImageServiceLayerMixin from 'corvane/layers/ImageServiceLayerMixin'
import whenLoaded from 'corvane/layers/whenLoaded'
import type { OperationalLayerEntry } from 'corvane/orlune/webMap/WebMap'
import ImageServiceMeasureTool, { type MeasureUnits } from 'corvane/toolbars/ImageServiceMeasureTool'
import CheckBox from 'kesto/controls/CheckBox'
import SettingForm from 'kesto/SettingForm'
import showMissingLayers from 'kesto/showMissingLayers'
import defaults from '../config.json'
import measuredLayer from '../measuredLayer'
import type { ImageMeasurementConfig } from '../Widget'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<ImageMeasurementConfig, typeof texts> {
  static override baseClass = 'kesto-widget-ImageMeasurement-setting'
  static override defaults = defaults

  declare defaults: typeof defaults

  /** The supported operations, by layer title. */
  _supportedOperationMap: Record<string, string[]> = {}
  _supportedUnits: MeasureUnits | null = null
  _hasSupportedLayer = false
  #operations = new Map<string, CheckBox>()
  /** The layers in the order of the options. Undefined stands for a layer that isn't on the map. */
  #layers: (OperationalLayerEntry | undefined)[] = []

  mapLayerSelect = this.attached<HTMLSelectElement>('mapLayerSelect')
  popupCheckbox = this.bound(
    'ImageMeasurement.displayMeasureResultInPopup',
    this.checkBox('popupCheckbox', 'displayMeasureResultInPopup'),
    { show: (isOn) => isOn === true },
  )
  angularUnitSelect = this.choiceOf('angularUnit', 'angularUnitSelect')
  linearUnitSelect = this.choiceOf('linearUnit', 'linearUnitSelect')
  areaUnitSelect = this.choiceOf('areaUnit', 'areaUnitSelect')
  displayOperationSelect = this.bound('ImageMeasurement.displayOperations', {
    getValue: () => [...this.#operations].flatMap(([value, box]) => (box.getValue() ? value : [])),
    setValue: (chosen?: string[]) => this.select(chosen),
  })

  override postCreate(): void {
    super.postCreate()
    this.listen(this.mapLayerSelect, 'change', () => this.leaveMissing())
  }

  protected override complete(config: ImageMeasurementConfig) {
    const ImageMeasurement = { ...this.defaults.ImageMeasurement, ...config.ImageMeasurement }
    return async () => {
      await this._populateLayers()
      this._populateUnitDropdowns()
      this._populateOperations()
      return { ...config, ImageMeasurement }
    }
  }

  /** If no layer supports measurement, returns what was stored. */
  override getConfig(): ImageMeasurementConfig | false {
    if (!this._hasSupportedLayer || !this.isFilled) return this.config
    const config = super.getConfig()
    const layer = this.#layers[this.mapLayerSelect.selectedIndex]
    if (!config || !layer) return config
    const { title: layerTitle, id: layerId, url: layerUrl } = layer
    Object.assign(config.ImageMeasurement!, { layerTitle, layerId, layerUrl })
    return config
  }

  async _populateLayers(): Promise<void> {
    this._supportedOperationMap = {}
    this._supportedUnits = null
    this.#layers = []
    this.mapLayerSelect.replaceChildren()
    const { layerTitle, displayOperations } = this.config.ImageMeasurement ?? {}
    const stored = this.map && layerTitle ? measuredLayer(this.map, this.config.ImageMeasurement) : undefined
    const entries = this.map?.itemInfo?.itemData?.operationalLayers ?? []
    // A layer that fails to load doesn't support measurement.
    const layers = await Promise.all(
      entries.map(({ layerObject }) => layerObject && whenLoaded(layerObject).catch(() => undefined)),
    )
    const offer = (operations?: string[] | null, entry?: OperationalLayerEntry) => {
      const { title = '' } = entry ?? {}
      this.mapLayerSelect.append(new Option(title, title, false, !entry || entry === stored))
      this.#layers.push(entry)
      this._supportedOperationMap[title] = operations ?? []
    }
    for (const [index, entry] of entries.entries()) {
      const layer = layers[index] as ImageServiceLayerMixin | undefined
      // Keep the configured layer and its operations, even if its service is unavailable or it isn't on the map.
      if (!layer && entry === stored) offer(displayOperations, entry)
      if (!layer?.mensurationCapabilities) continue
      const tool = new ImageServiceMeasureTool({ map: this.map, layer })
      offer(tool.getSupportedMeasureOperations(), entry)
      this._supportedUnits ??= tool.getSupportedUnits()
    }
    if (layerTitle && !this.#layers.includes(stored)) offer(displayOperations)
    this._hasSupportedLayer = !!this._supportedUnits
    const forget = this._hasSupportedLayer ? () => this.leaveMissing() : undefined
    showMissingLayers(this.attached('goneNode'), layerTitle && !stored ? [layerTitle] : [], forget)
    const section = this.attached('searchesSection')
    section.hidden = !this._hasSupportedLayer
    section.classList.toggle('settingsHidden', !this._hasSupportedLayer)
    this.attached('errorSection').textContent = this._hasSupportedLayer ? '' : this.nls.errorSectionMeasage
  }

  /** Removes the missing layer from the list, because another one is selected now. */
  private leaveMissing(): void {
    const place = this.#layers.indexOf(undefined)
    if (place >= 0) {
      this.#layers.splice(place, 1)
      this.mapLayerSelect.remove(place)
      showMissingLayers(this.attached('goneNode'), [])
    }
    this._populateOperations()
  }

  /** Offers the units of the first layer for all layers. */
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

  /** Lists what the selected layer supports. If the configuration specifies no operations, all are checked. */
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

  /** Binds a drop-down list. If it lacks the stored value, its selection doesn't change. */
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
