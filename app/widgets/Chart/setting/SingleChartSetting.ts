import Color from 'corvane/Color'
import describeRecords from 'corvane/layers/features/describeRecords'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import BaseWidgetSetting, { type SettingOptions } from 'kesto/BaseWidgetSetting'
import chooseLayer from 'kesto/chooseLayer'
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
import { stripHTML } from 'toolkit/html'
import type { ChartTask } from '../ChartConfig'
import completeChart, { defaultHighlight } from '../defaults'
import ChartKinds from './ChartKinds'
import DataFields from './DataFields'
import {
  type ChartEntry,
  filterOf,
  hasClause,
  hasSeries,
  keysOfMode,
  type Missing,
  missingIn,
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
  mode = this.choice('mode', {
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
      { color: defaultHighlight, label: this.nls.setHighLightColor },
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
  private restNode = this.attached('restNode')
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
    this.listen(this.attached('btnSet'), 'click', () => this.chooseSource())
    this.listen(this.attached('btnFilter'), 'click', () => this.editFilter())
    for (const node of [this.categoryField, this.labelField, this.operation, this.descriptionNode])
      this.listen(node, 'change', () => this.changed())
    this.listen(this.titleBox.inputNode, 'input', () => {
      this.isEdited = true
      this.emit('name-change', stripHTML(this.titleBox.value))
    })
    this.titleBox.on('change', () => this.changed())
    this.mode.on('change', () => this.changed())
    this.sortOrder.on('change', () => this.changed())
    this.dataFields.on('change', () => this.changed())
    this.dataFields.on('move', () => this.changed())
    this.kinds.on('change', ({ shown }) => this.changed(shown))
    this.colorPicker.on('change', () => this.changed())
    this.symbolPicker.on('change', (symbol) => {
      this.symbol = symbol.toJson()
      this.changed()
    })
  }

  /** Shows a stored chart once its layer's description has loaded. */
  override setConfig(entry: ChartEntry): void {
    this.entry = entry
    this.isEdited = false
    this.urlNode.value = entry.url
    this.conceal()
    void this.load(
      async (signal) => this.definitions.get(entry.url) ?? this.describe(entry.url, signal),
      (definition) => this.restore(entry, definition),
      this.attached('statusNode'),
    )
  }

  /**
   * The chart to store, or false if it is incomplete. With `tells`, a message then says what is missing. A chart that
   * wasn't changed or can't be shown is returned as it was stored.
   */
  override getConfig(tells?: boolean): ChartEntry | false {
    if (!this.isEdited || !this.definition) return this.entry
    const task = this.read()
    const missing = missingIn(task)
    if (!missing) return task
    if (tells) {
      // The focus returns to this field when the message is closed.
      this.placeOf(missing).focus()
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
      filter: filterOf(clause, url, (definition.fields ?? []) as FieldDescription[]),
      name: chartTitle ?? name,
      mode: 'feature',
    }
    this.entry = task
    this.restore(task, definition)
    this.isEdited = true
    this.emit('name-change', task.name)
  }

  private async describe(url: string, signal: AbortSignal): Promise<LayerFields> {
    try {
      const definition = await describeRecords<LayerFields>(url, { signal })
      this.definitions.set(url, definition)
      return definition
    } catch (cause) {
      throw new Error(this.nls.layerError, { cause })
    }
  }

  private conceal(): void {
    this.definition = null
    this.restNode.hidden = this.attached('previewNode').hidden = true
    this.attached<HTMLButtonElement>('btnFilter').disabled = true
    this.preview.clear()
  }

  private restore(stored: ChartEntry, definition: LayerFields): void {
    const entry = completeChart(withLayerFieldNames(stored, definition.fields), definition)
    this.conceal()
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
    fill(this.categoryField, categoryFieldsOf(definition), entry.categoryField ?? '', chooseField)
    fill(this.labelField, labelFieldsOf(definition), entry.labelField ?? '', chooseField)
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
    this.restNode.hidden = this.attached('previewNode').hidden = false
    this.definition = definition
    this.update()
  }

  private changed(shown?: ChartKind): void {
    if (!this.definition) return
    this.isEdited = true
    this.update(shown)
  }

  /** Shows the options that the mode needs, and updates the preview. */
  private update(shown?: ChartKind): void {
    const keys = keysOfMode[this.mode.value as ChartTask['mode']]
    this.sortOrder.domNode.hidden = !keys.includes('sortOrder')
    for (const key of ['labelField', 'categoryField', 'operation', 'valueFields'] as const)
      this.attached(`${key}Row`).hidden = !keys.includes(key)
    this.attached('clauseNode').hidden = !hasClause(this.filter)
    this.attached('clauseNode').textContent = this.nls.filtered.replace('${clause}', () => this.filter.expr!)
    const task = this.read()
    const isSingle = !hasSeries(task)
    this.kinds.setForm({ isSingle, allowsPie: isSingle || !task.valueFields?.length })
    this.preview.show(this.read(), this.definition!, shown)
  }

  private read(): ChartEntry {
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

  private placeOf(missing: Missing): { focus(): void } {
    if (missing === 'setChartTitleTip') return this.titleBox
    if (missing === 'setDataFieldTip') return this.dataFields
    if (missing === 'setChartTypeTip') return this.kinds
    return this.mode.value === 'feature' ? this.labelField : this.categoryField
  }

  private chooseSource(): void {
    const { map, appConfig, nls } = this
    const choice = { map, appConfig, title: nls.setDataSource, showTable: true }
    this.popup = chooseLayer(FeaturelayerSourcePopup, choice, ({ name, url, definition }, clause) =>
      this.setNewLayerDefinition(name, url, definition as LayerFields, null, clause),
    )
  }

  private editFilter(): void {
    const { nls, definition } = this
    const url = this.urlNode.value
    const { parts, expr } = this.filter
    const fields = (definition?.fields ?? []) as FieldDescription[]
    const filter = parts.length ? this.filter : filterOf(expr!, url, fields)
    const isOdd = !filter.parts.length && hasClause(filter)
    const { addFilterTip: title, noFilterTip, oddFilterTip, setFilterTip } = nls
    const tips = { title, noFilterTip: isOdd ? oddFilterTip : noFilterTip, setFilterTip }
    this.popup = openFilterDialog(tips, url, filter, definition as FilteredLayer, (edited) => {
      this.filter = edited
      this.changed()
    })
  }
}

/** Fills a list of fields. If the selected field no longer exists, none is selected. */
function fill(select: HTMLSelectElement, fields: FieldChoice[], chosen: string, none: string): void {
  const isThere = fields.some(({ name }) => name === chosen)
  select.replaceChildren(
    ...(isThere ? [] : [new Option(none, '')]),
    ...fields.map(({ name, alias }) => new Option(alias, name)),
  )
  select.value = isThere ? chosen : ''
}
