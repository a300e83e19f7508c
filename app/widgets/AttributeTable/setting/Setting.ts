import type CheckBox from 'kesto/controls/CheckBox'
import Message from 'kesto/controls/Message'
import SimpleTable from 'kesto/controls/SimpleTable'
import findUnavailableLayers, { showUnavailableLayers } from 'kesto/findUnavailableLayers'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import SettingForm from 'kesto/SettingForm'
import showMissingLayers from 'kesto/showMissingLayers'
import type { AttributeTableConfig, FieldRecord, LayerEntry, StoredEntry } from '../AttributeTableConfig'
import completeEntries, { findStoredLayers, readFields } from '../completeEntries'
import utils from '../utils'
import type texts from './nls/strings.json'
import openFieldsDialog from './openFieldsDialog'

type Config = AttributeTableConfig & Record<string, unknown>
type Row = HTMLTableRowElement

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-attributetable-setting'

  protected override needsMap = true
  declare closeable?: boolean
  declare isOnScreen?: boolean
  declare openAtStart?: boolean
  /** The stored entries of layers that aren't on the map, or whose services can't be reached now. */
  #missing: StoredEntry[] = []
  displayFieldsTable = this.own(
    new SimpleTable<LayerEntry>({
      fields: [
        {
          name: 'show',
          title: this.nls.show,
          type: 'checkbox',
          class: 'show',
          width: 'min(120px, 24vw)',
          onChange: (row: Row, box: CheckBox) => this._verifiedOnShowClick(row, box),
        },
        { name: 'label', title: this.nls.label, type: 'text' },
        {
          name: 'actions',
          title: this.nls.actions,
          type: 'actions',
          class: 'symbol',
          width: 'min(200px, 26vw)',
          actions: ['edit'],
        },
      ],
      toRow: ({ show, name }) => ({ show, label: name }),
    }),
  )
  layerInfos = this.bound('layerInfos', {
    getValue: () => this.entries,
    setValue: (entries: LayerEntry[]) => this.displayFieldsTable.setValue(entries),
  })
  exportcsv = this.bound('hideExportButton', this.checkBox('exportcsv', 'exportCSV', { checked: true }), {
    show: (isHidden) => !isHidden,
    store: (isAllowed) => !isAllowed,
  })
  // If the framework opens the widget, `openAtStart` decides this, so it isn't stored here.
  expand = this.bound('initiallyExpand', this.checkBox('expand'), {
    show: (isExpanded) => (this._canUseOpenAtStart() ? undefined : isExpanded),
    store: (isExpanded) => (this._canUseOpenAtStart() ? undefined : isExpanded),
  })
  filterByMapExtent = this.bound('filterByMapExtent', this.checkBox('filterByMapExtent', 'filterByExtent'))
  #infos = new Map<string, LayerInfo>()
  /** The IDs of layers whose services don't support queries. */
  #unsupportedIds = new Set<string>()

  override postCreate(): void {
    super.postCreate()
    this.displayFieldsTable.placeAt(this.attached('layersNode'))
    this.displayFieldsTable.on('actions-edit', (row) => this.editFieldsClick(row))
    if (this._canUseOpenAtStart()) {
      this.expand.setValue(!!this.openAtStart)
      this.expand.setStatus(false)
      this.expand.domNode.classList.add('disable-checkbox')
    }
    if (!this.map) return
    utils.readLayerInfosObj(this.map).then(
      (model) =>
        this.own(
          model.on('layerInfosChanged', (_top, change, info) => {
            if (change === 'added' && info) void this.addLayer(info)
          }),
        ),
      (error) => console.error(error),
    )
  }

  _canUseOpenAtStart(): boolean {
    return !!this.closeable || !this.isOnScreen
  }

  /** Lists all layers of the web map, with their stored settings. */
  protected override complete(config: Config): () => Promise<Config> {
    return async () => {
      const { infos: all, support } = await utils.readConfigLayers(this.map, true, true)
      const model = await utils.readLayerInfosObj(this.map)
      const infos = all.filter((info) => isInWebMap(info, model))
      this.#infos = new Map(infos.map((info) => [info.id, info]))
      this.#unsupportedIds = new Set(
        support.filter(({ isSupportQuery }) => !isSupportQuery).map(({ id }) => id),
      )
      const stored = config.layerInfos ?? []
      const entries = await completeEntries(infos, stored)
      const layers = findStoredLayers(stored, infos, this.map)
      this.#missing = stored.filter((_, index) => !layers[index])
      showUnavailableLayers(this.attached('missingNode'), findUnavailableLayers(this.map))
      this.showMissingLayers(stored.filter((_, index) => layers[index] === undefined))
      const unsupported = entries.filter(({ id, show }) => show && this.#unsupportedIds.has(id))
      if (stored.length && unsupported.length) {
        const names = unsupported.map(({ name }) => name).join()
        new Message({ text: `${this.nls.unsupportQueryLayers}\n\n${names}` })
      }
      const layerInfos = entries.map((entry) => ({
        ...entry,
        show: entry.show && !this.#unsupportedIds.has(entry.id),
      }))
      return { ...config, layerInfos }
    }
  }

  private get entries(): StoredEntry[] {
    const table = this.displayFieldsTable
    const shown = table
      .getRows()
      .map((row) => ({ ...table.entryOf(row)!, show: table.getRowData(row)!['show'] === true }))
    return [...shown, ...this.#missing]
  }

  private showMissingLayers(missing: StoredEntry[]): void {
    const names = missing.map(({ name, id }) => name || id)
    showMissingLayers(this.attached('missingLayersNode'), names, () => {
      this.#missing = this.#missing.filter((entry) => !missing.includes(entry))
      this.showMissingLayers([])
    })
  }

  /** Lists a layer that was added to the map while the page is open. */
  private async addLayer(info: LayerInfo): Promise<void> {
    const { isSupportedLayer } = await info.getSupportTableInfo()
    if (!isSupportedLayer || this.destroyed || !this.#infos.size || this.#infos.has(info.id)) return
    this.#infos.set(info.id, info)
    const stored = this.#missing
    const storedIndex = findStoredLayers(stored, [info]).indexOf(info)
    this.#missing = stored.filter((_, index) => index !== storedIndex)
    const [entry] = await completeEntries([info], stored)
    this.displayFieldsTable.putEntry(entry!)
  }

  _verifiedOnShowClick(row: Row, box: CheckBox): void {
    const entry = this.displayFieldsTable.entryOf(row)
    if (!box.checked || !entry || !this.#unsupportedIds.has(entry.id)) return
    new Message({ text: this.nls.unsupportQueryWarning })
    box.uncheck()
  }

  editFieldsClick(row: Row): void {
    const table = this.displayFieldsTable
    const entry = table.entryOf(row)!
    if (!table.getRowData(row)!['show']) {
      new Message({ text: this.nls.warning, buttons: [{ label: this.nls.ok }] })
      return
    }
    const saveFields = (fields: FieldRecord[]) =>
      table.putEntry({ ...entry, show: true, layer: { ...entry.layer, fields } }, row)
    void this.load(
      () => this.readFieldsOf(entry),
      (fields) => this.own(openFieldsDialog(this.nls, fields, saveFields)),
      this.attached('layersNode'),
    )
  }

  /** All fields of the layer. Configured ones come first, in their order and with their settings. */
  private async readFieldsOf({ id, layer }: LayerEntry): Promise<FieldRecord[]> {
    const fields = await readFields(this.#infos.get(id)!)
    if (!fields) throw new Error()
    utils.merge(fields, layer.fields ?? [], 'name', (field, { show, alias }) => {
      Object.assign(field, { show, alias: alias || field.alias })
    })
    return utils.syncOrderWith(fields, layer.fields, 'name')
  }
}

/** Whether other users' maps have this layer, too, unlike results of tools that the author has tried. */
function isInWebMap({ id, isTable }: LayerInfo, model: LayerInfos): boolean {
  return (
    isTable ||
    model._layerInfos.some((info) => info.findLayerInfoById(id)) ||
    model._removedLayerInfoIdsFromFeatureCollection.includes(id)
  )
}
