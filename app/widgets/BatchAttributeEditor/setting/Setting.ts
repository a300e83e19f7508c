import { fromJson } from 'corvane/symbols/jsonUtils'
import CheckBox from 'kesto/controls/CheckBox'
import SimpleTable from 'kesto/controls/SimpleTable'
import SymbolChooser from 'kesto/controls/SymbolChooser'
import TabContainer3 from 'kesto/controls/TabContainer3'
import SettingForm from 'kesto/SettingForm'
import showMissingLayers from 'kesto/showMissingLayers'
import { getSymbolTypeByGeometryType } from 'kesto/utils/fields'
import make from 'toolkit/make'
import type BatchConfig from '../BatchConfig'
import type { CommonField, LayerRecord } from '../BatchConfig'
import { findStoredLayers, titleOf } from '../mapLayers'
import { createFieldRows, createLayerRows, type FieldRow, type LayerRow } from './layerRows'
import type texts from './nls/strings.json'
import chooseSymbol from './SymChooser'

type Row = HTMLTableRowElement

/** Sets how features are selected, in which layers, and which of their fields can be edited. */
export default class Setting extends SettingForm<BatchConfig, typeof texts> {
  static override baseClass = 'brightwell-widget-batcheditor-setting'

  protected override needsMap = true
  selectByShape = this.radioInput('selectByShape')
  selectByFeature = this.radioInput('selectByFeature')
  selectByFeatureQuery = this.radioInput('selectByFeatureQuery')
  toggleLayers = this.bound(
    'toggleLayersOnOpen',
    this.own(new CheckBox({ text: this.nls.page2.toggleLayers }, this.attached('toggleLayers'))),
  )
  layersTable: SimpleTable<LayerRow> | null = null
  commonFieldsTable = this.own(
    new SimpleTable<FieldRow>({
      selectable: false,
      fields: [
        {
          name: 'isEditable',
          title: this.nls.page3.fieldTable.colEdit,
          type: 'checkbox',
          class: 'editable',
          width: 125,
        },
        { name: 'fieldName', title: this.nls.page3.fieldTable.colName, type: 'text' },
        { name: 'label', title: this.nls.page3.fieldTable.colAlias, type: 'text', editable: true },
        {
          name: 'actions',
          title: this.nls.page3.fieldTable.colAction,
          type: 'actions',
          class: 'editable',
          actions: ['up', 'down'],
          width: 100,
        },
      ],
      toRow: ({ name, alias, isSelected }) => ({ isEditable: isSelected, fieldName: name, label: alias }),
    }),
  ).placeAt(this.attached('tableCommonFields'))
  tabContainer!: TabContainer3
  #layers: LayerRow[] = []
  /** The stored records of layers that can't be listed, because the map lacks them or their services don't respond. */
  #unlistedRecords: LayerRecord[] = []
  #storedSelectByLayer: LayerRecord = {}
  #missingRecords: LayerRecord[] = []
  #fields: CommonField[] = []

  override postCreate(): void {
    super.postCreate()
    const { selection, layers, fields } = this.nls.tabs
    const createTab = (title: string, name: string) => ({ title, content: this.attached(name) })
    this.tabContainer = this.own(
      new TabContainer3(
        {
          tabs: [
            createTab(selection, 'firstPageDiv'),
            createTab(layers, 'secondPageDiv'),
            createTab(fields, 'thirdPageDiv'),
          ],
        },
        this.attached('controlNode'),
      ),
    )
    this.tabContainer.on('tabChanged', (title) => this.#updateTab(title))
  }

  override setConfig(config: BatchConfig): void {
    super.setConfig(config)
    if (!this.map) return
    this.#layers = createLayerRows(this.map, config)
    const { updateLayers = [], selectByLayer = {} } = config
    const recordLayers = findStoredLayers(updateLayers, this.map)
    const isListed = (index: number) => this.#layers.some(({ layer }) => layer === recordLayers[index])
    this.#unlistedRecords = updateLayers.filter((_, index) => !isListed(index))
    this.#storedSelectByLayer = selectByLayer
    this.#missingRecords = updateLayers.filter((_, index) => recordLayers[index] === undefined)
    const [storedLayer] = findStoredLayers([selectByLayer], this.map)
    if (titleOf(selectByLayer) && storedLayer === undefined) this.#missingRecords.push(selectByLayer)
    this.#fields = config.commonFields ?? []
    this.#showLayers()
    this.#showFields()
    this.tabContainer.selectTab(this.nls.tabs.selection)
  }

  /** If something is missing, shows an error and returns false. */
  override getConfig(): BatchConfig | false {
    if (!this.isFilled) return this.config
    this.#readTables()
    this.#showFields()
    const { tabs, errorOnOk } = this.nls
    const updateLayers = [
      ...this.#layers.filter(({ isUpdateLayer }) => isUpdateLayer).map(createRecord),
      ...this.#unlistedRecords,
    ]
    const selectByLayer = this.#selectByLayer
    const needsField = this.#isByQuery
    const lacksField = ({ queryField }: LayerRecord) => needsField && !queryField
    const incompleteTab = !this.#hasMethod
      ? tabs.selection
      : !updateLayers.length ||
          updateLayers.some(lacksField) ||
          (this.#isByFeature && (!selectByLayer.id || lacksField(selectByLayer)))
        ? tabs.layers
        : !this.#fields.length && tabs.fields
    if (incompleteTab) {
      this.tabContainer.selectTab(incompleteTab)
      this.#showError(errorOnOk)
      return false
    }
    const config = super.getConfig()
    return config && Object.assign(config, { updateLayers, selectByLayer, commonFields: this.#fields })
  }

  protected override complete(config: BatchConfig): BatchConfig {
    const { selectByShape, selectByFeature, selectByFeatureQuery, selectByQuery } = config
    const isNew = [selectByShape, selectByFeature, selectByFeatureQuery, selectByQuery].every(
      (option) => option == null,
    )
    return isNew ? { ...config, selectByShape: true } : config
  }

  private radioInput(name: string) {
    const input = this.attached<HTMLInputElement>(name)
    return this.bound(name, {
      getValue: () => input.checked,
      setValue: (isSelected: boolean) => {
        input.checked = !!isSelected
      },
    })
  }

  get #isByFeature(): boolean {
    return this.selectByFeature.getValue() || this.selectByFeatureQuery.getValue()
  }

  /** Whether features are selected by searching for text. Only stored configurations can set this, not this page. */
  get #isByText(): boolean {
    return !this.selectByShape.getValue() && !this.#isByFeature && !!this.config.selectByQuery
  }

  get #isByQuery(): boolean {
    return this.selectByFeatureQuery.getValue() || this.#isByText
  }

  get #hasMethod(): boolean {
    return this.selectByShape.getValue() || this.#isByFeature || this.#isByText
  }

  get #selectByLayer(): LayerRecord {
    if (!this.#isByFeature) return {}
    const selected = this.#layers.find(({ isSelectByLayer }) => isSelectByLayer)
    return selected ? createRecord(selected) : this.#storedSelectByLayer
  }

  /** Updates the tab that the user opens. If an earlier one is incomplete, returns there and shows an error. */
  #updateTab(title: string): void {
    const { tabs, page1, page2 } = this.nls
    this.#showError('')
    this.#readTables()
    if (title !== tabs.selection && !this.#hasMethod) {
      this.tabContainer.selectTab(tabs.selection)
      this.#showError(page1.toolNotSelected)
    } else if (title === tabs.layers) this.#showLayers()
    else if (title === tabs.fields) {
      this.#showFields()
      if (this.#layers.some(({ isUpdateLayer }) => isUpdateLayer) || this.#unlistedRecords.length) return
      this.tabContainer.selectTab(tabs.layers)
      this.#showError(page2.noLayersSelected)
    }
  }

  #showError(text: string): void {
    const node = this.attached('errorNode')
    node.textContent = text
    if (text) node.scrollIntoView({ block: 'nearest' })
  }

  /** Copies what the user has selected in the tables to `#layers` and `#fields`. */
  #readTables(): void {
    const table = this.layersTable
    for (const row of table?.getRows() ?? []) {
      const entry = table!.entryOf(row)!
      const { update, selectByLayer } = table!.getRowData(row)!
      entry.isUpdateLayer = update === true
      entry.isSelectByLayer = selectByLayer === true
    }
    const fieldsTable = this.commonFieldsTable
    const isUnknown = this.#unlistedRecords.length > 0 && !fieldsTable.getRows().length
    if (isUnknown) return
    this.#fields = fieldsTable
      .getData()
      .flatMap(({ isEditable, fieldName, label }) =>
        isEditable ? [{ alias: String(label), name: String(fieldName) }] : [],
      )
  }

  #showLayers(): void {
    const { colUpdate, colLabel, colSelectByLayer, colSelectByField, colhighlightSymbol } =
      this.nls.page2.layerTable
    const [isByFeature, isByQuery] = [this.#isByFeature, this.#isByQuery]
    this.layersTable?.destroy()
    const table = new SimpleTable<LayerRow>({
      selectable: false,
      fields: [
        { name: 'update', title: colUpdate, type: 'checkbox', class: 'editable', width: 'min(100px, 24vw)' },
        { name: 'label', title: colLabel, type: 'text' },
        { name: 'selectByLayer', title: colSelectByLayer, type: 'radio', hidden: !isByFeature, width: 145 },
        {
          name: 'queryFieldDropdown',
          title: colSelectByField,
          type: 'empty',
          hidden: !isByQuery,
          width: 160,
        },
        {
          name: 'actions',
          title: colhighlightSymbol,
          type: 'actions',
          class: 'symbolselector',
          actions: ['edit'],
          width: 'min(165px, 26vw)',
        },
      ],
      toRow: ({ layer, title, isUpdateLayer, isSelectByLayer }) => ({
        update: layer.isEditable() ? isUpdateLayer : null,
        label: title,
        selectByLayer: isSelectByLayer,
      }),
    })
    this.layersTable = this.own(table).placeAt(this.attached('tableLayerInfos'))
    table.on('actions-edit', (row) => this.showSymbolSelector(row))
    const listed = this.#layers.filter(({ layer }) => isByFeature || layer.isEditable())
    table.setValue(listed)
    table.domNode.hidden = !listed.length
    this.attached('tableLayerInfosError').hidden = listed.length > 0
    if (isByQuery) for (const row of table.getRows()) this.#addQueryField(row)
    this.#showMissingLayers()
  }

  #showMissingLayers(): void {
    const isStored = (record: LayerRecord) =>
      this.#unlistedRecords.includes(record) || record === this.#selectByLayer
    const discardMissing = () => {
      this.#unlistedRecords = this.#unlistedRecords.filter((record) => !this.#missingRecords.includes(record))
      if (this.#missingRecords.includes(this.#storedSelectByLayer)) this.#storedSelectByLayer = {}
      this.#showMissingLayers()
    }
    showMissingLayers(
      this.attached('missingLayersNode'),
      this.#missingRecords.filter(isStored).map(titleOf),
      discardMissing,
    )
  }

  #addQueryField(row: Row): void {
    const { record, fieldInfos } = this.layersTable!.entryOf(row)!
    const select = make('select', 'kesto-input', { name: 'queryFldSelect' })
    select.ariaLabel = this.nls.page2.layerTable.colSelectByField
    const fields = fieldInfos.filter(({ visible, fieldName }) => visible || fieldName === record.queryField)
    select.append(
      new Option('', ''),
      ...fields.map(({ label, fieldName }) => new Option(label || fieldName, fieldName)),
    )
    select.value = record.queryField ?? ''
    select.addEventListener('change', () => {
      record.queryField = select.value || null
    })
    row.querySelector('.queryFieldDropdown')!.append(select)
  }

  #showFields(): void {
    const layers = this.#layers.filter(({ isUpdateLayer }) => isUpdateLayer)
    const rows = createFieldRows(layers, this.#fields)
    this.commonFieldsTable.setValue(rows)
    this.commonFieldsTable.domNode.hidden = !rows.length
    this.attached('tableCommonFieldsError').hidden = rows.length > 0
    if (layers.length || !this.#unlistedRecords.length)
      this.#fields = this.#fields.filter(({ name }) => rows.some((row) => row.name === name))
  }

  showSymbolSelector(row: Row): void {
    const entry = this.layersTable!.entryOf(row)!
    const popup = chooseSymbol(this.nls, symbolChooserFor(entry), (symbol) => {
      entry.record.selectionSymbol = symbol
    })
    this.own({ remove: () => popup.close() })
  }
}

function symbolChooserFor({ record, layer }: LayerRow): SymbolChooser {
  const symbol = fromJson(record.selectionSymbol)
  return new SymbolChooser(
    symbol ? { symbol } : { type: getSymbolTypeByGeometryType(layer.geometryType ?? '') },
  )
}

/** The record to store for a layer. If no symbol was selected, it contains the default one. */
function createRecord(entry: LayerRow): LayerRecord {
  const { id, title: name, url, record } = entry
  const { queryField = null, selectionSymbol } = record
  return {
    ...record,
    id,
    name,
    url,
    queryField,
    selectionSymbol: selectionSymbol ?? symbolChooserFor(entry).getSymbol()?.toJson(),
  }
}
