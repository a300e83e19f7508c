import SimpleTable from 'kesto/controls/SimpleTable'
import findUnavailableLayers, { showUnavailableLayers } from 'kesto/findUnavailableLayers'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import SettingForm from 'kesto/SettingForm'
import showMissingLayers from 'kesto/showMissingLayers'
import defaults from '../config.json'
import type EditConfig from '../EditConfig'
import type { LayerEntry } from '../EditConfig'
import { missingEntries, nameOf } from '../utils'
import EditFields from './EditFields'
import { createLayerRows, type LayerRow, unavailableEntries } from './editableLayers'
import type texts from './nls/strings.json'

type Row = HTMLTableRowElement

export default class Setting extends SettingForm<EditConfig, typeof texts> {
  static override baseClass = 'kesto-widget-edit-setting'
  static override defaults = defaults

  protected override needsMap = true
  #unavailable: LayerEntry[] = []
  layersTable = this.own(
    new SimpleTable<LayerRow>({
      selectable: false,
      fields: [
        { name: 'edit', title: this.nls.edit, type: 'checkbox', class: 'editable', width: 150 },
        { name: 'label', title: this.nls.label, type: 'text' },
        {
          name: 'disableGeometryUpdate',
          title: this.nls.update,
          type: 'checkbox',
          class: 'update',
          width: '300px',
        },
        {
          name: 'actions',
          title: this.nls.fields,
          type: 'actions',
          class: 'edit-fields',
          width: 90,
          actions: ['edit'],
        },
      ],
      toRow: ({ title, isEditable, entry: { disableGeometryUpdate = false } }) => ({
        edit: isEditable,
        label: title,
        disableGeometryUpdate,
      }),
    }),
  ).placeAt(this.attached('layersNode'))
  layerInfos = this.bound(
    'editor.layerInfos',
    {
      getValue: () => this.editableEntries,
      setValue: (rows: LayerRow[]) => this.layersTable.setValue(rows),
    },
    { store: (entries) => (this.hasChoice ? entries : undefined) },
  )
  useFilterEdit = this.bound('editor.useFilterEdit', this.checkBox('useFilterEdit'))
  toolbarVisible = this.bound(
    'editor.toolbarVisible',
    this.checkBox('toolbarVisible', 'toolbarVisible', {
      onChange: (isVisible) => {
        this.attached('toolbarOptionsNode').hidden = !isVisible
      },
    }),
  )
  enableUndoRedo = this.bound('editor.enableUndoRedo', this.checkBox('enableUndoRedo'))
  mergeVisible = this.bound('editor.toolbarOptions.mergeVisible', this.checkBox('mergeVisible'))
  cutVisible = this.bound('editor.toolbarOptions.cutVisible', this.checkBox('cutVisible'))
  reshapeVisible = this.bound('editor.toolbarOptions.reshapeVisible', this.checkBox('reshapeVisible'))

  override postCreate(): void {
    super.postCreate()
    this.own(this.layersTable.on('actions-edit', (row) => this._onEditFieldInfoClick(row)))
  }

  protected override complete(config: EditConfig): () => Promise<EditConfig> {
    return async () => {
      const { map } = this
      const { editor } = config
      const model = await LayerInfos.getInstance(map, map.itemInfo)
      const rows = createLayerRows(map, model, editor?.layerInfos)
      this.#unavailable = unavailableEntries(map, editor?.layerInfos)
      showUnavailableLayers(this.attached('missingNode'), findUnavailableLayers(map))
      this.#showMissingLayers(missingEntries(map, editor?.layerInfos))
      return { ...config, editor: { ...editor, layerInfos: rows as never } }
    }
  }

  #showMissingLayers(missing: LayerEntry[]): void {
    showMissingLayers(this.attached('missingLayersNode'), missing.map(nameOf), () => {
      this.#unavailable = this.#unavailable.filter((entry) => !missing.includes(entry))
      this.#showMissingLayers([])
    })
  }

  /** Whether there was anything to select or delete. If not, the stored list stays as it is. */
  private get hasChoice(): boolean {
    return this.layersTable.getRows().length > 0 || !!this.config.editor?.layerInfos?.length
  }

  /** Deletes the list if no layer is selected, because an empty one stands for all editable layers. */
  override getConfig(): EditConfig | false {
    const { hasChoice } = this
    const config = super.getConfig()
    if (config && this.isFilled && hasChoice && !config.editor.layerInfos?.length)
      delete config.editor.layerInfos
    return config
  }

  private get editableEntries(): LayerEntry[] {
    const table = this.layersTable
    const entries = table.getRows().flatMap((row) => {
      const { edit, disableGeometryUpdate } = table.getRowData(row)!
      const { entry } = table.entryOf(row)!
      return edit ? [{ ...structuredClone(entry), disableGeometryUpdate: !!disableGeometryUpdate }] : []
    })
    return [...entries, ...this.#unavailable]
  }

  private _onEditFieldInfoClick(row: Row): void {
    const table = this.layersTable
    if (!table.getRowData(row)!['edit']) return
    const popup = new EditFields({ nls: this.nls, _layerInfo: table.entryOf(row)!.entry }).popupEditPage()
    this.own({ remove: () => popup.close() })
  }
}
