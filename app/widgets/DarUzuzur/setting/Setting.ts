import { substitute } from 'corvane/lang'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import Popup from 'kesto/controls/Popup'
import SimpleTable from 'kesto/controls/SimpleTable'
import SymbolField from 'kesto/controls/SymbolField'
import findLayersOnMap from 'kesto/findLayersOnMap'
import findStoredLayers from 'kesto/findStoredLayers'
import SettingForm from 'kesto/SettingForm'
import showMissingLayers from 'kesto/showMissingLayers'
import showFailure from 'kesto/utils/showFailure'
import type DarUzuzurConfig from '../DarUzuzurConfig'
import type { EnrichLayer } from '../DarUzuzurConfig'
import defaults from '../defaults'
import { type LayerItem, layersOf, namesOf } from '../mapLayers'
import AdvancedSettings from './AdvancedSettings'
import FieldsEditor from './FieldsEditor'
import LayerDetails from './layerDetails'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<DarUzuzurConfig, typeof texts> {
  static override baseClass = 'brightwell-widget-geolookup-setting'
  static override defaults = defaults

  declare defaults: typeof defaults
  protected override needsMap = true
  private layers: LayerItem[] = []
  /** The selected fields by layer ID, including those of layers that aren't selected. */
  private selectedFields = new Map<string, EnrichLayer['fields']>()
  /** Stored settings of layers that the map doesn't have. They aren't saved again. */
  private missingLayers: EnrichLayer[] = []
  private table!: SimpleTable<LayerItem>
  private dialog: Popup | null = null

  override postCreate(): void {
    super.postCreate()
    const { colEnrich, colLabel, colFieldSelector } = this.nls.layerTable
    this.table = this.own(
      new SimpleTable<LayerItem>(
        {
          selectable: false,
          toRow: ({ id, label }) => ({ label, enrich: this.selectedFields.has(id) }),
          fields: [
            { name: 'enrich', title: colEnrich, type: 'checkbox', class: 'enrich', width: 110 },
            { name: 'label', title: colLabel, type: 'text' },
            {
              name: 'actions',
              title: colFieldSelector,
              type: 'actions',
              actions: ['edit'],
              class: 'fieldselector',
              width: 110,
            },
          ],
        },
        this.attached('tableLayerInfos'),
      ),
    )
    this.table.on('actions-edit', (row) => this.showLayerFields(this.table.entryOf(row)!))
    this.bound('enrichLayers', {
      getValue: () => this.enrichLayers,
      setValue: (layers: EnrichLayer[] = []) => this.loadLayerTable(layers),
    })
    this.bindSymbol('SymbolWithin', 'symbolInPreview')
    this.bindSymbol('SymbolOutside', 'symbolOutPreview')
    this.listen(this.attached('advSettingsBtn'), 'click', () => this.showAdvSettings())
    this.own({ remove: () => this.dialog?.close() })
  }

  protected override complete(config: DarUzuzurConfig) {
    return async () => {
      await this.describeLayers(config.enrichLayers)
      return config
    }
  }

  /** Returns false, and the page says why, unless a layer is selected and all selected ones have fields. */
  override getConfig(): DarUzuzurConfig | false {
    if (!this.isFilled) return super.getConfig()
    const { enrichLayers } = this
    const isComplete = !!enrichLayers.length && enrichLayers.every(({ fields }) => fields.length)
    const hasOtherError = !this.attached('tableLayerInfosError').hidden
    this.attached('btnErrorMsg').textContent = isComplete || hasOtherError ? '' : this.nls.errorOnOk
    return isComplete && super.getConfig()
  }

  // The layers

  private get enrichLayers(): EnrichLayer[] {
    return this.table
      .getRows()
      .filter((row) => this.table.getRowData(row)!['enrich'])
      .map((row) => this.table.entryOf(row)!)
      .map(({ id, label, url }) => ({ id, label, url, fields: this.selectedFields.get(id) ?? [] }))
  }

  private async describeLayers(selected: EnrichLayer[] = []): Promise<void> {
    const details = new LayerDetails(this.map)
    const { data } = await details.getAllMapLayers()
    const layers = data.items.flatMap(layersOf)
    const found = findLayersOnMap(selected.map(namesOf), layers, namesOf, this.map)
    // If a service failed when the map was opened, the map doesn't know its layers.
    const missing = selected
      .filter((_, index) => found[index] === null)
      .map(({ id, label, url }): LayerItem => ({ type: 'Layer', id, label, url, children: [] }))
    await Promise.all(missing.map((layer) => details._getLayerInfo(layer)))
    this.layers = [...layers, ...missing]
  }

  /** Loads the descriptions again, but keeps what the author has selected and edited in the meantime. */
  private reloadDescriptions(): void {
    const { selectedFields } = this
    const selected = [...this.enrichLayers, ...this.missingLayers]
    void this.load(
      () => this.describeLayers(selected),
      () => {
        this.loadLayerTable(selected)
        this.selectedFields = new Map([...selectedFields, ...this.selectedFields])
      },
    )
  }

  private loadLayerTable(selected: EnrichLayer[]): void {
    const found = findStoredLayers(selected.map(namesOf), this.layers, namesOf)
    this.selectedFields = new Map(
      found.flatMap((layer, index) => (layer ? [[layer.id, selected[index]!.fields]] : [])),
    )
    const listed = this.layers.filter(
      // Layers that can't be described now stay as they were stored.
      ({ id, geometryType }) =>
        geometryType === 'corvaneGeometryPolygon' || (geometryType == null && this.selectedFields.has(id)),
    )
    this.table.setValue(listed)
    this.missingLayers = selected.filter((_, index) => !listed.includes(found[index]!))
    showMissingLayers(
      this.attached('missingLayersNode'),
      this.missingLayers.map(({ label, id }) => label || id),
    )
    const unread = this.layers.filter(({ geometryType }) => geometryType == null).map(({ label }) => label)
    this.attached('tableLayerInfosError').hidden = listed.length + unread.length > 0
    const message = unread.length ? substitute([unread.join(', ')], this.nls.unreadLayers) : ''
    showFailure(this.attached('unreadLayers'), message, () => this.reloadDescriptions())
  }

  private showLayerFields(layer: LayerItem): void {
    const { nls, selectedFields } = this
    const editor = new FieldsEditor({
      layer,
      fields: selectedFields.get(layer.id) ?? [],
      nls: { ...nls, ok: nls.saveFields, cancel: nls.cancelFields },
    })
    this.dialog = editor.openDialog({
      title: nls.settingsConfigureTitle,
      width: 640,
      onOk: () => {
        selectedFields.set(layer.id, editor.getValue())
        this.dialog!.close()
      },
    })
  }

  // Other settings

  /** Only stores a symbol if the author has selected one. */
  private bindSymbol(key: 'SymbolWithin' | 'SymbolOutside', attachPoint: string): void {
    this.bound(key, this.own(new SymbolField(fromJson(this.defaults[key]), this.attached(attachPoint))), {
      store: (symbol: SymbolJSON | null) => symbol ?? undefined,
    })
  }

  private showAdvSettings(): void {
    const { nls, config, defaults } = this
    const page = new AdvancedSettings({ nls, config, defaults })
    const save = () => {
      if (page.getConfig()) popup.close()
    }
    const popup = new Popup({
      title: nls.advSettings.label,
      content: page,
      width: 640,
      buttons: [
        { label: nls.saveAdv, onClick: save },
        { label: nls.cancelAdv, classNames: ['kesto-btn-vacation'] },
      ],
    })
    popup.own(page)
    page.startup()
    this.dialog = popup
  }
}
