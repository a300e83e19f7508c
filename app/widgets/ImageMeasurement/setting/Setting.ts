import type ImageServiceLayerMixin from 'corvane/layers/ImageServiceLayerMixin'
import whenLoaded from 'corvane/layers/whenLoaded'
import type { OperationalLayerEntry } from 'corvane/orlune/webMap/WebMap'
import ImageServiceMeasureTool, { type MeasureUnits } from 'corvane/toolbars/ImageServiceMeasureTool'
import CheckBox from 'kesto/controls/CheckBox'
import SettingForm from 'kesto/SettingForm'
import showMissingLayers from 'kesto/showMissingLayers'
import defaults from '../config.json'
import findMeasuredLayer from '../findMeasuredLayer'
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
  #operationBoxes = new Map<string, CheckBox>()
  /** The layers in the order of the options. Undefined stands for a layer that isn't on the map. */
  #layers: (OperationalLayerEntry | undefined)[] = []

  mapLayerSelect = this.attached<HTMLSelectElement>('mapLayerSelect')
  popupCheckbox = this.bound(
    'ImageMeasurement.displayMeasureResultInPopup',
    this.checkBox('popupCheckbox', 'displayMeasureResultInPopup'),
    { show: (isOn) => isOn === true },
  )
  angularUnitSelect = this.bindSelect('angularUnit', 'angularUnitSelect')
  linearUnitSelect = this.bindSelect('linearUnit', 'linearUnitSelect')
  areaUnitSelect = this.bindSelect('areaUnit', 'areaUnitSelect')
  displayOperationSelect = this.bound('ImageMeasurement.displayOperations', {
    getValue: () => [...this.#operationBoxes].flatMap(([value, box]) => (box.getValue() ? value : [])),
    setValue: (selected?: string[]) => this.checkOperations(selected),
  })

  override postCreate(): void {
    super.postCreate()
    this.listen(this.mapLayerSelect, 'change', () => this.removeMissingLayer())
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
    const stored =
      this.map && layerTitle ? findMeasuredLayer(this.map, this.config.ImageMeasurement) : undefined
    const entries = this.map?.itemInfo?.itemData?.operationalLayers ?? []
    // A layer that fails to load doesn't support measurement.
    const layers = await Promise.all(
      entries.map(({ layerObject }) => layerObject && whenLoaded(layerObject).catch(() => undefined)),
    )
    const addLayer = (operations?: string[] | null, entry?: OperationalLayerEntry) => {
      const { title = '' } = entry ?? {}
      this.mapLayerSelect.append(new Option(title, title, false, !entry || entry === stored))
      this.#layers.push(entry)
      this._supportedOperationMap[title] = operations ?? []
    }
    for (const [index, entry] of entries.entries()) {
      const layer = layers[index] as ImageServiceLayerMixin | undefined
      // Keep the configured layer and its operations, even if its service is unavailable or it isn't on the map.
      if (!layer && entry === stored) addLayer(displayOperations, entry)
      if (!layer?.mensurationCapabilities) continue
      const tool = new ImageServiceMeasureTool({ map: this.map, layer })
      addLayer(tool.getSupportedMeasureOperations(), entry)
      this._supportedUnits ??= tool.getSupportedUnits()
    }
    if (layerTitle && !this.#layers.includes(stored)) addLayer(displayOperations)
    this._hasSupportedLayer = !!this._supportedUnits
    const onRemove = this._hasSupportedLayer ? () => this.removeMissingLayer() : undefined
    showMissingLayers(this.attached('missingLayersNode'), layerTitle && !stored ? [layerTitle] : [], onRemove)
    const section = this.attached('searchesSection')
    section.hidden = !this._hasSupportedLayer
    section.classList.toggle('settingsHidden', !this._hasSupportedLayer)
    this.attached('errorSection').textContent = this._hasSupportedLayer ? '' : this.nls.errorSectionMeasage
  }

  /** Removes the missing layer from the list, because another one is selected now. */
  private removeMissingLayer(): void {
    const index = this.#layers.indexOf(undefined)
    if (index >= 0) {
      this.#layers.splice(index, 1)
      this.mapLayerSelect.remove(index)
      showMissingLayers(this.attached('missingLayersNode'), [])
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
    for (const [attachPoint, units] of Object.entries(lists)) {
      const labels = this.nls.unitLabel as Record<string, string>
      this.attached(attachPoint).replaceChildren(
        ...units.map((unit) => new Option(labels[unit] ?? unit, unit)),
      )
    }
  }

  /** Lists what the selected layer supports. If the configuration specifies no operations, all are checked. */
  _populateOperations(): void {
    this._clearOperations()
    this._addOptions(this._supportedOperationMap[this.mapLayerSelect.value] ?? [])
    this.checkOperations(this.config.ImageMeasurement?.displayOperations)
  }

  _clearOperations(): void {
    for (const box of this.#operationBoxes.values()) box.destroy()
    this.#operationBoxes.clear()
  }

  _addOptions(values: string[]): void {
    const labels = this.nls.operationLabel as Record<string, string>
    for (const value of values) {
      const box = this.own(new CheckBox({ checked: true, text: labels[value] ?? value }))
      box.placeAt(this.attached('displayOperationSelect'))
      this.#operationBoxes.set(value, box)
    }
  }

  private checkOperations(selected?: string[] | null): void {
    for (const [value, box] of this.#operationBoxes)
      box.setValue(!selected?.length || selected.includes(value))
  }

  /** Binds a drop-down list. If it lacks the stored value, its selection doesn't change. */
  private bindSelect(name: string, attachPoint: string) {
    const select = this.attached<HTMLSelectElement>(attachPoint)
    const hasOption = (value: unknown) => [...select.options].some((option) => option.value === value)
    return this.bound(`ImageMeasurement.${name}`, {
      getValue: () => select.value,
      setValue: (value?: string) => {
        if (hasOption(value)) select.value = value!
      },
    })
  }
}
