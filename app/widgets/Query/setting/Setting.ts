import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import { isSameUrl } from 'corvane/urlUtils'
import QueryableLayerSourcePopup from 'kesto/controls/_QueryableLayerSourcePopup'
import SimpleTable from 'kesto/controls/SimpleTable'
import type { FilterObject } from 'kesto/filter/FilterObject'
import FilterUtils from 'kesto/filterUtils'
import SettingForm from 'kesto/SettingForm'
import selectLayer from 'kesto/selectLayer'
import shared from 'kesto/shared/utils'
import type { QueryConfig, QueryTaskConfig } from '../QueryConfig'
import createQuery from './createQuery'
import type texts from './nls/strings.json'
import SingleQuerySetting from './SingleQuerySetting'

type Row = HTMLTableRowElement

/** The list of queries, next to the settings of the selected one. */
export default class Setting extends SettingForm<QueryConfig, typeof texts> {
  static override baseClass = 'kesto-widget-query-setting'

  queryList = this.own(
    new SimpleTable<QueryTaskConfig>(
      {
        fields: [
          { name: 'name', title: this.nls.queryName, type: 'text' },
          { name: 'actions', title: '', type: 'actions', width: 100, actions: ['up', 'down', 'delete'] },
        ],
        toRow: ({ name = '' }) => ({ name }),
      },
      this.attached('queryList'),
    ),
  )
  /** The editor of the selected query. */
  currentSQS: SingleQuerySetting | null = null
  private row: Row | null = null
  private layers = new Map<string, LayerDefinitionJSON>()
  queries = this.bound('queries', {
    getValue: () => this.queryList.getValue(),
    setValue: (queries: QueryTaskConfig[] | undefined) => {
      this.close()
      this.queryList.setValue(queries)
      this.selectFirst()
    },
  })

  override postCreate(): void {
    super.postCreate()
    this.queryList.on('row-select', (row) => this._onQueryItemSelected(row))
    this.queryList.on('row-delete', (row) => this._onQueryItemRemoved(row))
    this.listen(this.attached('btnAdd'), 'click', () => this._onAddNewClicked())
  }

  /** Returns false if the selected query is invalid, after telling the user why. */
  override getConfig(): QueryConfig | false {
    return this.saveCurrent() && super.getConfig()
  }

  /** Regenerates the SQL of each filter from its parts. */
  protected override complete(config: QueryConfig): QueryConfig {
    for (const { url, filter } of config.queries ?? []) {
      if (!filter?.parts) continue
      const utils = new FilterUtils()
      utils.isHosted = shared.isHostedService(url)
      try {
        const { expr } = filter
        filter.expr = utils.getExprByFilterObj(filter as FilterObject) || expr
      } catch (error) {
        console.error(error)
      }
    }
    return config
  }

  _onQueryItemSelected(row: Row): void {
    if (row === this.row) return
    if (this.saveCurrent()) this.open(row)
    else this.queryList.selectRow(this.row!)
  }

  _onQueryItemRemoved(row: Row): void {
    if (row !== this.row) return
    this.close()
    this.selectFirst()
  }

  _onAddNewClicked(): void {
    if (!this.saveCurrent()) return
    this.openLayerDialog((query) => {
      const { tr } = this.queryList.putEntry(query)
      if (tr) this.queryList.selectRow(tr)
    })
  }

  private openLayerDialog(onSelect: (query: QueryTaskConfig) => void): void {
    const { map, appConfig, nls } = this
    const options = { map, appConfig, title: nls.setDataSource }
    selectLayer(QueryableLayerSourcePopup, options, (source) => {
      this.layers.set(source.url, source.definition as LayerDefinitionJSON)
      onSelect(createQuery(source))
    })
  }

  private open(row: Row): void {
    this.close()
    const { nls, map, appConfig } = this
    const editor = this.own(new SingleQuerySetting({ nls, map, appConfig }))
    Object.assign(this, { row, currentSQS: editor })
    editor.layers = this.layers
    editor.config = this.queryList.entryOf(row) as QueryTaskConfig & Record<string, unknown>
    editor.on('name-change', (name: string) => this.queryList.editRow(row, { name }))
    editor.on('set-source', () =>
      this.openLayerDialog((query) => {
        if (isSameUrl(query.url, editor.config.url)) {
          editor.changeUrl(query.url)
          return
        }
        editor.setConfig({ ...query })
        this.queryList.editRow(row, { name: query.name })
      }),
    )
    editor.placeAt(this.attached('singleQueryContainer'))
    editor.startup()
  }

  private close(): void {
    this.currentSQS?.destroy()
    this.currentSQS = this.row = null
  }

  private selectFirst(): void {
    const [first] = this.queryList.getRows()
    if (first) this.queryList.selectRow(first)
  }

  /** Stores the edited query in the list. Returns false if it's invalid. */
  private saveCurrent(): boolean {
    const query = this.currentSQS?.getConfig()
    if (query) this.queryList.putEntry(query, this.row)
    return query !== false
  }
}
