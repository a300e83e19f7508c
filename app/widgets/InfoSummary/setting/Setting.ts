import ImageChooser from 'kesto/controls/ImageChooser'
import Popup from 'kesto/controls/Popup'
import SimpleTable from 'kesto/controls/SimpleTable'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import SettingForm from 'kesto/SettingForm'
import { sanitizeHTML } from 'toolkit/html'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import unescapeLabel from 'toolkit/unescapeLabel'
import defaults from '../config.json'
import type InfoSummaryConfig from '../InfoSummaryConfig'
import type { LayerRecord } from '../InfoSummaryConfig'
import { findSources, type Source } from '../js/findSource'
import LayerRow from './LayerRow'
import loadLayerOptions, { type LayerOption } from './loadLayerOptions'
import MySymbolPicker from './MySymbolPicker'
import type texts from './nls/strings.json'

type Row = HTMLTableRowElement

/** Sets which layers the panel lists, how they look there, and the panel's header. */
export default class Setting extends SettingForm<InfoSummaryConfig, typeof texts> {
  static override baseClass = 'kesto-widget-InfoSummary-setting'
  static override defaults = defaults

  displayLayerTable = this.own(
    new SimpleTable<LayerRow>(
      {
        fields: [
          { name: 'layer', title: this.nls.layerName, type: 'empty', class: 'label' },
          { name: 'label', title: this.nls.layerLabel, type: 'empty', class: 'label' },
          { name: 'image', title: this.nls.iconColumnText, type: 'empty', class: 'imageTest', width: 80 },
          { name: 'refresh', title: this.nls.layerRefresh, type: 'empty', width: 90 },
          {
            name: 'actions',
            title: this.nls.actions,
            type: 'actions',
            class: 'actions2',
            width: 150,
            actions: ['edit', 'up', 'down', 'delete'],
          },
        ],
        selectable: false,
        toRow: () => ({}),
      },
      this.attached('layerTable'),
    ),
  )
  layer_options: LayerOption[] = []
  private model!: LayerInfos
  private panelIcon = ''

  layerInfos = this.bound('layerInfos', {
    getValue: () => this.displayLayerTable.getValue().map((layerRow) => layerRow.getRecord()),
    setValue: (records: LayerRecord[] = []) => this.listLayers(records),
  })
  mainPanelText = this.bound(
    'mainPanelText',
    this.textBox('mainPanelText', 'mainPanelText', { placeholder: this.nls.mainPanelTextPlaceholder }),
    { show: unescapeLabel, store: (text: string) => (text.includes('<') ? sanitizeHTML(text) : text) },
  )
  mainPanelIcon = this.bound('mainPanelIcon', {
    getValue: () => this.panelIcon,
    setValue: (markup = '') => this.showIcon(markup),
  })
  refreshInterval = this.bound(
    'refreshInterval',
    this.textBox('refreshInterval', 'refreshIntervalInstruction', {
      value: '1',
      required: true,
      trim: true,
      validator: (text) => /^\d+$/.test(text),
    }),
    { show: (minutes?: string | number) => (minutes == null ? undefined : String(minutes)) },
  )
  refreshEnabled = this.bound('refreshEnabled', {
    getValue: () => this.isRefreshOn,
    setValue: () => this.updateRefresh(),
  })
  displayPanelIcon = this.bound(
    'displayPanelIcon',
    this.checkBox('panelIconOptions', 'panelIconOption', {
      onChange: (isShown) => this.showPreview(isShown),
    }),
  )

  private popup?: Popup

  override postCreate(): void {
    super.postCreate()
    const { nls } = this
    this.own({ remove: () => this.popup?.close() })
    this.own({ remove: () => this.destroyRows() })
    const chooser = new ImageChooser({ label: nls.uploadImage }, this.attached('uploadImage'))
    this.own(chooser).on('image-change', (src) =>
      this.showIcon(make('img', 'innerMainPanelIcon', { src, title: nls.mainPanelIcon, alt: '' }).outerHTML),
    )
    this.displayLayerTable.on('actions-edit', (row) => this._pickSymbol(row))
    this.displayLayerTable.on('row-delete', (row) => {
      this.displayLayerTable.entryOf(row)?.destroy()
      this.updateRefresh()
    })
    this.listen(this.attached('btnAddLayer'), 'click', () => this._addLayerRow())
    this.listen(this.refreshInterval.inputNode, 'input', () => this._updateOK())
  }

  /** Loads the map's layers, so that each row can offer them. */
  protected override complete(config: InfoSummaryConfig) {
    return async (): Promise<InfoSummaryConfig> => {
      const { map, nls } = this
      if (!map?.itemId) throw new Error(nls.noWebMap)
      this.model = await LayerInfos.getInstance(map, map.itemInfo)
      const { options, unsupported } = await loadLayerOptions(this.model)
      this.layer_options = options
      this.attached('unsupportedNode').textContent = unsupported.length
        ? nls.layer_type_not_supported + unsupported.join(', ')
        : ''
      return config
    }
  }

  // Rows

  private listLayers(records: LayerRecord[]): void {
    this.destroyRows()
    const sources = findSources(this.model, records)
    for (const [index, record] of records.entries()) this.addRow(record, sources[index])
    this.attached<HTMLButtonElement>('btnAddLayer').disabled = !this.layer_options.length
    this.updateRefresh()
  }

  private destroyRows(): void {
    for (const layerRow of this.displayLayerTable.getValue()) layerRow.destroy()
    this.displayLayerTable.clear()
  }

  _addLayerRow(): void {
    this.addRow().selectNode.focus()
    this.updateRefresh()
  }

  private addRow(record?: LayerRecord, source?: Source | null): LayerRow {
    const { layer_options: options, nls } = this
    const option = options.find((other) => other.info === source?.info)
    const layerRow = new LayerRow({ options, nls, record, option, isMissing: source === undefined })
    const { tr } = this.displayLayerTable.putEntry(layerRow)
    const controls = [
      layerRow.selectNode,
      layerRow.labelNode,
      layerRow.imageNode,
      layerRow.refreshBox.domNode,
    ]
    for (const [index, control] of controls.entries()) tr!.cells[index]!.append(control)
    layerRow.on('change', () => this.updateRefresh())
    return layerRow
  }

  _pickSymbol(row: Row): void {
    const layerRow = this.displayLayerTable.entryOf(row)
    const { nls, map, appConfig } = this
    if (!layerRow?.option) return
    const { option: layerInfo, symbolData: symbolInfo } = layerRow
    const dialog = new MySymbolPicker({ nls, map, appConfig, layerInfo, symbolInfo })
    const popup = new Popup({
      title: nls.sympolPopupTitle,
      width: 330,
      autoHeight: true,
      content: dialog,
      container: kestoConfig.mainPageId,
    })
    popup.own(dialog)
    dialog.on('ok', (symbolData) => {
      layerRow.setSymbol(symbolData)
      popup.close()
    })
    dialog.on('cancel', () => popup.close())
    this.popup = popup
  }

  // The panel's other settings

  private showIcon(markup: string): void {
    this.panelIcon = markup
    showMarkup(this.attached('panelMainIcon'), markup)
  }

  private showPreview(isShown: boolean): void {
    const { classList } = this.attached('mainPanelPreview')
    classList.toggle('mainPanelPreviewContainerOn', isShown)
    classList.toggle('mainPanelPreviewContainerOff', !isShown)
  }

  private get isRefreshOn(): boolean {
    return this.displayLayerTable.getValue().some((layerRow) => layerRow.refreshBox.getValue())
  }

  private updateRefresh(): void {
    const { isRefreshOn } = this
    const node = this.attached('refreshOptions')
    node.className = isRefreshOn ? 'refreshOn' : 'refreshOff'
    node.hidden = !isRefreshOn
    this.attached('emptyNode').hidden = this.displayLayerTable.getRows().length > 0
    this._updateOK()
  }

  _updateOK(): void {
    const { refreshInterval } = this
    const { invalidInterval, missingRefreshValue } = this.nls
    refreshInterval.invalidMessage = refreshInterval.value ? invalidInterval : missingRefreshValue
    // Show the error, because the settings can't be confirmed.
    this.allowOk(!this.isRefreshOn || refreshInterval.reportValidity())
  }
}
