import Color from 'corvane/Color'
import describeRecords from 'corvane/layers/features/describeRecords'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import BaseWidgetSetting, { type SettingOptions } from 'kesto/BaseWidgetSetting'
import FeaturelayerSourcePopup from 'kesto/controls/_FeaturelayerSourcePopup'
import type { ChartKind } from 'kesto/controls/Chart'
import ColorPicker from 'kesto/controls/ColorPicker'
import Message from 'kesto/controls/Message'
import type Popup from 'kesto/controls/Popup'
import SymbolPicker from 'kesto/controls/SymbolPicker'
import type { FilteredLayer } from 'kesto/filter/FilterFields'
import type { FilterObject } from 'kesto/filter/FilterObject'
import openFilterDialog from 'kesto/filter/openFilterDialog'
import type { FieldDescription } from 'kesto/filterUtils'
import selectLayer from 'kesto/selectLayer'
import { stripHTML } from 'toolkit/html'
import type { ChartTask } from '../ChartConfig'
import completeChart, { defaultHighlightColor } from '../defaults'
import ChartKinds from './ChartKinds'
import DataFields from './DataFields'
import {
  type ChartEntry,
  createFilter,
  findMissingSetting,
  hasClause,
  hasMultipleSeries,
  keysOfMode,
  type MissingSetting,
  toEntry,
} from './entries'
import {
  categoryFieldsOf,
  type FieldChoice,
  type LayerFields,
  labelFieldsOf,
  valueFieldsOf,
} from './fieldChoices'
import LivePreview from './LivePreview'
import type texts from './nls/strings.json'
import template from './SingleChartSetting.html?raw'
import SortOrder from './SortOrder'

interface PanelOptions extends SettingOptions {
  /** The layers' descriptions by URL, shared by all charts on the page. */
  definitions: Map<string, LayerFields>
}

/** Edits one chart. Until the user changes something, the chart stays exactly as it was stored. */
export default class SingleChartSetting extends BaseWidgetSetting<typeof texts> {
  static override baseClass = 'kesto-widget-chart-single-setting'
  static override templateString = template

  declare definitions: Map<string, LayerFields>
  mode = this.createRadioGroup('mode', {
    feature: 'featureOption',
    category: 'categoryOption',
    count: 'countOption',
    field: 'fieldOption',
  })
  titleBox = this.textBox('titleBox', 'chartTitle', {
    required: true,
    trim: true,
    invalidMessage: this.nls.setChartTitleTip,
  })
  dataFields = this.own(new DataFields(this.nls, this.attached('dataFieldsNode')))
  kinds = this.own(new ChartKinds(this.nls, this.attached('kindsNode')))
  sortOrder = this.own(new SortOrder(this.nls, this.attached('sortOrderRow')))
  symbolPicker = this.own(new SymbolPicker({}, this.attached('symbolPicker')))
  colorPicker = this.own(
    new ColorPicker(
      { color: defaultHighlightColor, label: this.nls.setHighLightColor },
      this.attached('colorPicker'),
    ),
  )
  preview = this.own(new LivePreview(this.nls)).placeAt(this.attached('previewNode'))
  popup?: Popup

  private urlNode = this.attached<HTMLInputElement>('urlNode')
  private descriptionNode = this.attached<HTMLTextAreaElement>('descriptionNode')
  private categoryField = this.attached<HTMLSelectElement>('categoryField')
  private labelField = this.attached<HTMLSelectElement>('labelField')
  private operation = this.attached<HTMLSelectElement>('operation')
  private formNode = this.attached('formNode')
  /** The chart as it was stored. */
  private entry!: ChartEntry
  private filter: FilterObject = { logicalOperator: 'AND', parts: [], expr: '1=1' }
  private symbol?: SymbolJSON | null
  /** The layer's description. Null until the form is filled in. */
  private definition: LayerFields | null = null
  private isEdited = false

  constructor(options: PanelOptions) {
    super(options)
    this.own({ remove: () => this.popup?.close() })
    this.listen(this.attached('btnSet'), 'click', () => this.selectSource())
    this.listen(this.attached('btnFilter'), 'click', () => this.editFilter())
    for (const node of [this.categoryField, this.labelField, this.operation, this.descriptionNode])
      this.listen(node, 'change', () => this.handleChange())
    this.listen(this.titleBox.inputNode, 'input', () => {
      this.isEdited = true
      this.emit('name-change', stripHTML(this.titleBox.value))
    })
    this.titleBox.on('change', () => this.handleChange())
    this.mode.on('change', () => this.handleChange())
    this.sortOrder.on('change', () => this.handleChange())
    this.dataFields.on('change', () => this.handleChange())
    this.dataFields.on('move', () => this.handleChange())
    this.kinds.on('change', ({ kindToShow }) => this.handleChange(kindToShow))
    this.colorPicker.on('change', () => this.handleChange())
    this.symbolPicker.on('change', (symbol) => {
      this.symbol = symbol.toJson()
      this.handleChange()
    })
  }

  /** Shows a stored chart once its layer's description has loaded. */
  override setConfig(entry: ChartEntry): void {
    this.entry = entry
    this.isEdited = false
    this.urlNode.value = entry.url
    this.hideForm()
    void this.load(
      async (signal) => this.definitions.get(entry.url) ?? this.readDefinition(entry.url, signal),
      (definition) => this.restore(entry, definition),
      this.attached('statusNode'),
    )
  }

  /**
   * The chart to store, or false if it is incomplete. With `showsMessage`, a message then says what is missing. A chart
   * that wasn't changed or can't be shown is returned as it was stored.
   */
  override getConfig(showsMessage?: boolean): ChartEntry | false {
    if (!this.isEdited || !this.definition) return this.entry
    const task = this.readForm()
    const missing = findMissingSetting(task)
    if (!missing) return task
    if (showsMessage) {
      // The focus returns to this field when the message is closed.
      this.findInput(missing).focus()
      new Message({ text: this.nls[missing] })
    }
    return false
  }

  /** Starts again with a layer that the user has just selected. */
  setNewLayerDefinition(
    name: string,
    url: string,
    definition: LayerFields,
    chartTitle: string | null,
    clause: string | null,
  ): void {
    this.stopLoading(this.attached('statusNode'))
    this.definitions.set(url, definition)
    const task: ChartEntry = {
      url,
      filter: createFilter(clause, url, (definition.fields ?? []) as FieldDescription[]),
      name: chartTitle ?? name,
      mode: 'feature',
    }
    this.entry = task
    this.restore(task, definition)
    this.isEdited = true
    this.emit('name-change', task.name)
  }

  private async readDefinition(url: string, signal: AbortSignal): Promise<LayerFields> {
    try {
      const definition = await describeRecords<LayerFields>(url, { signal })
      this.definitions.set(url, definition)
      return definition
    } catch (cause) {
      throw new Error(this.nls.layerError, { cause })
    }
  }

  private hideForm(): void {
    this.definition = null
    this.formNode.hidden = this.attached('previewNode').hidden = true
    this.attached<HTMLButtonElement>('btnFilter').disabled = true
    this.preview.clear()
  }

  private restore(stored: ChartEntry, definition: LayerFields): void {
    const entry = completeChart(withLayerFieldNames(stored, definition.fields), definition)
    this.hideForm()
    const { filter, name, description, mode, operation, sortOrder, valueFields = [] } = entry
    const { symbol, highLightColor } = entry
    this.urlNode.value = entry.url
    this.filter = { ...this.filter, parts: [], expr: '1=1', ...filter }
    this.titleBox.value = name || definition.name
    this.descriptionNode.value = description ?? ''
    // Without number fields, records can only be counted.
    const hasNumbers = valueFieldsOf(definition).length > 0
    this.mode.value = hasNumbers && mode in keysOfMode ? mode : 'count'
    for (const name of ['feature', 'category', 'field'])
      this.attached(`${name}OptionNode`).hidden = !hasNumbers
    this.attached('noNumbersNode').hidden = hasNumbers

    const { chooseField } = this.nls
    fillFieldList(this.categoryField, categoryFieldsOf(definition), entry.categoryField ?? '', chooseField)
    fillFieldList(this.labelField, labelFieldsOf(definition), entry.labelField ?? '', chooseField)
    this.dataFields.setFields(valueFieldsOf(definition))
    this.dataFields.selectFields(valueFields)
    this.operation.value = operation ?? ''
    this.sortOrder.value = sortOrder
    this.kinds.setValue(entry)

    this.symbolPicker.showBySymbol(fromJson(symbol))
    this.symbol = symbol
    this.colorPicker.setColor(new Color(highLightColor))

    this.attached('symbolNode').hidden = !definition.geometryType
    this.attached<HTMLButtonElement>('btnFilter').disabled = false
    this.formNode.hidden = this.attached('previewNode').hidden = false
    this.definition = definition
    this.update()
  }

  private handleChange(kindToShow?: ChartKind): void {
    if (!this.definition) return
    this.isEdited = true
    this.update(kindToShow)
  }

  /** Shows the options that the mode needs, and updates the preview. */
  private update(kindToShow?: ChartKind): void {
    const keys = keysOfMode[this.mode.value as ChartTask['mode']]
    this.sortOrder.domNode.hidden = !keys.includes('sortOrder')
    for (const key of ['labelField', 'categoryField', 'operation', 'valueFields'] as const)
      this.attached(`${key}Row`).hidden = !keys.includes(key)
    this.attached('clauseNode').hidden = !hasClause(this.filter)
    this.attached('clauseNode').textContent = this.nls.filtered.replace('${clause}', () => this.filter.expr!)
    const task = this.readForm()
    const isSingle = !hasMultipleSeries(task)
    this.kinds.adaptToSeries({ isSingle, allowsPie: isSingle || !task.valueFields?.length })
    this.preview.show(this.readForm(), this.definition!, kindToShow)
  }

  private readForm(): ChartEntry {
    return toEntry({
      ...this.entry,
      url: this.urlNode.value,
      filter: this.filter,
      name: stripHTML(this.titleBox.value),
      description: stripHTML(this.descriptionNode.value),
      mode: this.mode.value as ChartTask['mode'],
      symbol: this.symbol,
      highLightColor: this.colorPicker.getColor().toHex(),
      column: undefined,
      pie: undefined,
      bar: undefined,
      line: undefined,
      ...this.kinds.getValue(),
      labelField: this.labelField.value,
      categoryField: this.categoryField.value,
      operation: this.operation.value,
      valueFields: this.dataFields.getSelectedFieldNames(),
      sortOrder: this.sortOrder.value,
    })
  }

  private findInput(missing: MissingSetting): { focus(): void } {
    if (missing === 'setChartTitleTip') return this.titleBox
    if (missing === 'setDataFieldTip') return this.dataFields
    if (missing === 'setChartTypeTip') return this.kinds
    return this.mode.value === 'feature' ? this.labelField : this.categoryField
  }

  private selectSource(): void {
    const { map, appConfig, nls } = this
    const options = { map, appConfig, title: nls.setDataSource, showTable: true }
    this.popup = selectLayer(FeaturelayerSourcePopup, options, ({ name, url, definition }, clause) =>
      this.setNewLayerDefinition(name, url, definition as LayerFields, null, clause),
    )
  }

  private editFilter(): void {
    const { nls, definition } = this
    const url = this.urlNode.value
    const { parts, expr } = this.filter
    const fields = (definition?.fields ?? []) as FieldDescription[]
    const filter = parts.length ? this.filter : createFilter(expr!, url, fields)
    const isCustomClause = !filter.parts.length && hasClause(filter)
    const { addFilterTip: title, noFilterTip, oddFilterTip, setFilterTip } = nls
    const tips = { title, noFilterTip: isCustomClause ? oddFilterTip : noFilterTip, setFilterTip }
    this.popup = openFilterDialog(tips, url, filter, definition as FilteredLayer, (edited) => {
      this.filter = edited
      this.handleChange()
    })
  }
}

/** Fills a list of fields. If the selected field no longer exists, none is selected. */
function fillFieldList(
  select: HTMLSelectElement,
  fields: FieldChoice[],
  selected: string,
  placeholder: string,
): void {
  const exists = fields.some(({ name }) => name === selected)
  select.replaceChildren(
    ...(exists ? [] : [new Option(placeholder, '')]),
    ...fields.map(({ name, alias }) => new Option(alias, name)),
  )
  select.value = exists ? selected : ''
}
