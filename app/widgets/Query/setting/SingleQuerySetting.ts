import describeRecords from 'corvane/layers/features/describeRecords'
import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import Filter from 'kesto/controls/Filter'
import PopupConfig from 'kesto/controls/PopupConfig'
import SymbolPicker from 'kesto/controls/SymbolPicker'
import createSelectColumn from 'kesto/controls/simpleTable/createSelectColumn'
import TabContainer3 from 'kesto/controls/TabContainer3'
import type { FilterObject } from 'kesto/filter/FilterObject'
import SettingForm from 'kesto/SettingForm'
import { stripHTML } from 'toolkit/html'
import completeQuery, { symbolTypeOf } from '../defaults'
import type { PopupField, QueryTaskConfig, StoredQuery } from '../QueryConfig'
import { parseClause } from './createQuery'
import type texts from './nls/strings.json'
import template from './SingleQuerySetting.html?raw'
import SortOrder from './SortOrder'

type Config = QueryTaskConfig & Record<string, unknown>

/** Edits one query. Until its layer's description has loaded, or if that fails, the query stays as it was stored. */
export default class SingleQuerySetting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-single-query-setting'
  static override templateString = template

  /** Descriptions of layers by URL, which all queries on the page share. */
  declare layers: Map<string, LayerDefinitionJSON>

  private layer: LayerDefinitionJSON = {}
  private filter?: Filter
  /** Whether the stored condition can't be shown. It's kept until the user enters another one. */
  private isFilterUnreadable = false
  private tabs = this.own(
    new TabContainer3(
      {
        tabs: [
          { title: this.nls.queryDefinition, content: this.attached('filterDiv') },
          { title: this.nls.resultsSetting, content: this.attached('resultsNode') },
        ],
      },
      this.attached('tabs'),
    ),
  )
  private popupConfig = this.own(
    new PopupConfig({ columns: [this.createTypeColumn()] }, this.attached('popupConfig')),
  )
  /** The stored symbol until the user changes it, because the picker rounds widths and colors. */
  private unchangedSymbol?: SymbolJSON | null
  private symbolPicker = this.own(new SymbolPicker({}, this.attached('symbolPicker')))

  urlTextBox = this.bound('url', this.attached<HTMLInputElement>('urlTextBox'))
  queryName = this.bound(
    'name',
    this.textBox('queryName', 'queryName', {
      required: true,
      trim: true,
      invalidMessage: this.nls.setNameTip,
    }),
    { store: stripHTML },
  )
  filterField = this.bound(
    'filter',
    {
      invalidMessage: this.nls.setFilterTip,
      getValue: () => this.filter?.toJson() ?? undefined,
      setValue: (filter?: FilterObject) => this.showFilter(filter),
      validate: () => !!this.filter?.toJson(),
      focus: () => {
        this.tabs.selectTab(this.nls.queryDefinition)
        // This moves the focus to the missing value.
        this.filter?.toJson()
      },
    },
    { store: (filter) => (this.isFilterUnreadable && !filter?.parts.length ? undefined : filter) },
  )
  title = this.bound('popup.title', {
    invalidMessage: this.nls.setTitleTip,
    getValue: () => this.popupConfig.getConfig().title,
    setValue: (title = '') => {
      this.popupConfig.titleTextBox.value = title
    },
    validate: () => !!this.popupConfig.getConfig().title,
    focus: () => {
      this.tabs.selectTab(this.nls.resultsSetting)
      this.popupConfig.titleTextBox.focus()
    },
  })
  fields = this.bound('popup.fields', {
    getValue: () =>
      this.popupConfig.getConfig().fields.map(({ type: _, name, alias, ...more }) => ({
        name,
        alias: alias || name,
        ...more,
      })),
    setValue: (selected: PopupField[] = []) => this.showFields(selected),
  })
  orderByFields = this.bound(
    'orderByFields',
    this.own(new SortOrder(this.nls, () => this.layer, this.attached('sortOrder'))),
  )
  symbol = this.bound('resultsSymbol', {
    getValue: () => this.unchangedSymbol ?? this.symbolPicker.getSymbol()?.toJson() ?? null,
    setValue: (symbol?: SymbolJSON | null) => this.showSymbol(symbol),
  })
  objectIdField = this.bound('objectIdField', { value: '' })

  override startup(): void {
    super.startup()
    this.listen(this.queryName.inputNode, 'input', () => this.emit('name-change', this.queryName.value))
    this.symbolPicker.on('change', () => {
      this.unchangedSymbol = null
    })
    this.listen(this.attached('btnSetSource'), 'click', () => this.emit('set-source', {}))
  }

  /** Switches to another URL of the same layer, such as after a change to https, and keeps all settings. */
  changeUrl(url: string): void {
    this.urlTextBox.value = url
    if (!this.isFilled) this.setConfig({ ...this.config, url })
  }

  protected override complete(config: Config): (signal: AbortSignal) => Promise<Config> {
    const { url } = config
    this.urlTextBox.value = url
    return async (signal) => {
      const layer = this.layers.get(url) ?? (await describeRecords(url, { signal }))
      this.layers.set(url, layer)
      this.layer = layer
      const { filter, ...stored } = withLayerFieldNames(config as StoredQuery, layer.fields)
      // A condition written by hand has no parts.
      const isStructured = !filter?.expr || filter.parts
      const parsed = isStructured ? filter : parseClause(filter.expr!, url, layer.fields)
      this.isFilterUnreadable = !!filter && !parsed
      return completeQuery({ ...stored, filter: parsed ?? undefined }, layer) as Config
    }
  }

  private createTypeColumn() {
    const { specialType, none, link, image } = this.nls
    return createSelectColumn({ name: 'specialType', title: specialType, width: 110 }, { none, link, image })
  }

  private showFilter(filter: FilterObject = { logicalOperator: 'AND', parts: [] }): void {
    this.filter?.destroy()
    this.filter = this.own(new Filter({ enableAskForValues: true, noFilterTip: this.nls.noFilterTip }))
    this.filter.placeAt(this.attached('filterDiv')).startup()
    void this.filter.buildByFilterObj(this.urlTextBox.value, filter, this.layer)
  }

  /** Lists the selected fields first, in their order. Fields that the layer no longer has are left out. */
  private showFields(selected: PopupField[]): void {
    const fields = this.layer.fields ?? []
    const isSelected = ({ name }: { name: string }) => selected.some((field) => field.name === name)
    this.popupConfig.clear()
    this.popupConfig.setFields([
      ...selected.flatMap((field) => {
        const layerField = fields.find(({ name }) => name === field.name)
        return layerField ? [{ ...layerField, ...field }] : []
      }),
      ...fields.filter((field) => !isSelected(field)).map((field) => ({ ...field, visible: false })),
    ])
  }

  private showSymbol(symbol?: SymbolJSON | null): void {
    const type = symbolTypeOf(this.layer, this.urlTextBox.value)
    this.attached('symbolSection').hidden = !type
    const stored = type && fromJson(symbol)
    if (stored) this.symbolPicker.showBySymbol(stored)
    else this.symbolPicker.showByType(type)
    this.unchangedSymbol = stored ? symbol : null
  }
}
