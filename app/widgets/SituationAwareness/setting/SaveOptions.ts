import TemplatePicker from 'corvane/controls/editing/TemplatePicker'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type FeatureTemplate from 'corvane/layers/FeatureTemplate'
import type { FeatureTemplateJSON } from 'corvane/layers/FeatureTemplate'
import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import type { LayerNames } from 'kesto/findStoredLayers'
import type IncidentConfig from 'kesto/incident/IncidentConfig'
import { missingLayerOption } from 'kesto/showMissingLayers'
import type texts from './nls/strings.json'
import template from './SaveOptions.html?raw'

/** A layer that can store incidents. If it's missing or hasn't loaded, only its names are known. */
export interface SaveLayer {
  id: string
  names: LayerNames
  layer?: FeatureLayer
  isMissing?: boolean
}

/** Sets whether incidents are saved, in which layer, and with the attributes of which template. */
export default class SaveOptions extends BaseWidgetSetting<typeof texts> {
  static override templateString = template

  chk_save = this.checkBox('chk_save', 'save_checkbox', { onChange: () => this.updateControls() })
  chk_csv = this.checkBox('chk_csv', 'csv_checkbox')
  chk_display = this.checkBox('chk_display', 'display_checkbox')
  selectSaveLayer = this.attached<HTMLSelectElement>('selectSaveLayer')
  selectedTemplate: FeatureTemplateJSON | null = null
  /** The template's column in the template picker. */
  selectedTemplateIndex: number | undefined
  private layers: SaveLayer[] = []
  private stored?: SaveLayer
  private templatePicker?: TemplatePicker

  override postCreate(): void {
    super.postCreate()
    this.listen(this.selectSaveLayer, 'change', () => {
      this.clearTemplate()
      this._updateTemplatePicker()
    })
    this.own({ remove: () => this.templatePicker?.destroy() })
  }

  /** Lists the layers. `stored` is the configured one. */
  listLayers(layers: SaveLayer[], stored?: SaveLayer): void {
    this.layers = layers
    this.stored = stored
    const { select_lbl } = this.nls
    this.selectSaveLayer.replaceChildren(
      new Option(select_lbl, ''),
      ...layers.map(({ id, names, isMissing }) => {
        return isMissing ? missingLayerOption(names.title || id, id) : new Option(names.title || id, id)
      }),
    )
    this.chk_save.setStatus(layers.length)
  }

  show({ saveEnabled, editTemplate, selectedTemplateIndex }: IncidentConfig): void {
    // If the configured layer can no longer store polygons, select none.
    this.selectSaveLayer.selectedIndex = this.layers.indexOf(this.stored!) + 1
    const isListed = !!this.selectSaveLayer.value
    this.selectedTemplate = (isListed && (editTemplate as FeatureTemplateJSON)) || null
    this.selectedTemplateIndex = selectedTemplateIndex
    this.chk_save.setValue(saveEnabled)
  }

  /** Incidents can't be saved without a template. */
  get isComplete(): boolean {
    return !this.chk_save.getValue() || !!this.selectedTemplate
  }

  /** If saving is turned off, the layer stays configured in case it's turned on again. */
  getSaveSettings(): object {
    if (!this.chk_save.getValue()) return { editTemplate: null, selectedTemplateIndex: null }
    const { selectedTemplate: editTemplate, selectedTemplateIndex, selectedLayer } = this
    return {
      editTemplate,
      selectedTemplateIndex,
      editLayer: selectedLayer?.id ?? '',
      editLayerNames: selectedLayer?.names,
    }
  }

  private get selectedLayer(): SaveLayer | undefined {
    // The first option means no layer.
    return this.layers[this.selectSaveLayer.selectedIndex - 1]
  }

  private updateControls(): void {
    const isOn = this.chk_save.getValue()
    this.selectSaveLayer.disabled = !isOn
    if (!isOn) this.clearTemplate()
    this.allowOk(true)
    this._updateTemplatePicker()
  }

  private clearTemplate(): void {
    this.selectedTemplate = null
    this.selectedTemplateIndex = undefined
  }

  _updateTemplatePicker(): void {
    this.templatePicker?.destroy()
    this.templatePicker = undefined
    const { layer } = this.selectedLayer ?? {}
    if (!layer || !this.chk_save.getValue()) return
    const { templates, types } = layer
    const candidates = templates.length ? templates : types.length === 1 ? types[0]!.templates : []
    if (templates.length > 1 || types.length > 1) this.createTemplatePicker(layer)
    else this.selectedTemplate ??= candidates[0]?.toJson() ?? null
  }

  createTemplatePicker(layer: FeatureLayer): void {
    const picker = new TemplatePicker({
      featureLayers: [layer],
      rows: 1,
      columns: 'auto',
      showTooltip: false,
      grouping: false,
      useLegend: false,
    }).placeAt(this.attached('tpd'))
    picker.domNode.id = 'divTemplatePicker'
    picker.startup()
    this.templatePicker = picker
    this.selectStored(picker)
    picker.on('selection-change', () => this.updateSelection(picker))
  }

  /** Selects the configured template. If the service has reordered its templates, it's found by name. */
  private selectStored({ grid, _flItems: [items = []] }: TemplatePicker): void {
    const { selectedTemplate, selectedTemplateIndex: column = -1 } = this
    const isStored = (template?: FeatureTemplate) => !!template && template.name === selectedTemplate?.name
    const found = isStored(items[column]?.template)
      ? column
      : items.findIndex(({ template }) => isStored(template))
    grid.cells[found]?.click()
  }

  private updateSelection({ grid, _selectedCell: cell, _selectedItem: item }: TemplatePicker): void {
    this.clearTemplate()
    if (item?.template && cell) {
      this.selectedTemplate = item.template.toJson()
      this.selectedTemplateIndex = grid.cells.indexOf(cell)
    }
    this.allowOk(!!this.selectedTemplate)
  }
}
