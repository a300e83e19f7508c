import FeaturelayerSourcePopup from 'kesto/controls/_FeaturelayerSourcePopup'
import type Popup from 'kesto/controls/Popup'
import SimpleTable from 'kesto/controls/SimpleTable'
import SettingForm from 'kesto/SettingForm'
import selectLayer from 'kesto/selectLayer'
import { type ChartEntry, refreshClause } from './entries'
import type { LayerFields } from './fieldChoices'
import type texts from './nls/strings.json'
import SingleChartSetting from './SingleChartSetting'

interface Config extends Record<string, unknown> {
  charts?: ChartEntry[]
}

type Row = HTMLTableRowElement

/** The widget's charts. One of them can be edited at a time. */
export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-chart-setting'

  table = this.own(
    new SimpleTable<ChartEntry>(
      {
        fields: [
          { name: 'name', title: this.nls.charts, type: 'text' },
          {
            name: 'actions',
            title: this.nls.actions,
            type: 'actions',
            width: 110,
            actions: ['up', 'down', 'delete'],
          },
        ],
        toRow: ({ name = '' }) => ({ name }),
      },
      this.attached('tableNode'),
    ),
  )
  charts = this.bound('charts', {
    getValue: () => this.table.getValue(),
    setValue: (charts: ChartEntry[]) => this.listCharts(charts),
  })
  /** The chart that is being edited. */
  current: { row: Row; panel: SingleChartSetting } | null = null
  popup?: Popup
  private definitions = new Map<string, LayerFields>()

  override postCreate(): void {
    super.postCreate()
    this.own({ remove: () => this.popup?.close() })
    this.own({ remove: () => this.closePanel() })
    this.table.on('row-select', (row) => this.open(row))
    this.table.on('row-delete', (row) => {
      if (row === this.current?.row) this.closePanel()
      this.showCount()
    })
    this.listen(this.attached('btnAdd'), 'click', () => this.add())
  }

  override getConfig(): Config | false {
    return this.saveCurrent() && super.getConfig()
  }

  protected override complete(config: Config): Config {
    const charts = Array.isArray(config.charts) ? config.charts : []
    return { ...config, charts: charts.map(refreshClause) }
  }

  private listCharts(charts: ChartEntry[]): void {
    this.closePanel()
    this.table.setValue(charts)
    this.showCount()
    const [first] = this.table.getRows()
    if (first) this.table.selectRow(first)
  }

  private showCount(): void {
    const isEmpty = !this.table.getRows().length
    this.attached('emptyNode').hidden = !isEmpty
    this.table.domNode.hidden = isEmpty
  }

  /** Stores the changes to the current chart. If it is incomplete, tells the user and returns false. */
  private saveCurrent(): boolean {
    if (!this.current) return true
    const { row, panel } = this.current
    const entry = panel.getConfig(true)
    if (!entry) return false
    this.table.putEntry(entry, row)
    return true
  }

  private open(row: Row): void {
    if (row === this.current?.row) return
    if (this.saveCurrent()) this.openPanel(row).setConfig(this.table.entryOf(row)!)
    else this.table.selectRow(this.current!.row)
  }

  private openPanel(row: Row): SingleChartSetting {
    this.closePanel()
    const { nls, map, appConfig, folderUrl, definitions } = this
    const panel = new SingleChartSetting({ nls, map, appConfig, folderUrl, definitions })
    panel.placeAt(this.attached('chartNode')).startup()
    panel.on('name-change', (name: string) => this.table.editRow(row, { name }))
    this.current = { row, panel }
    return panel
  }

  private closePanel(): void {
    this.current?.panel.destroy()
    this.current = null
  }

  private add(): void {
    if (!this.saveCurrent()) return
    const { map, appConfig, nls } = this
    const options = { map, appConfig, title: nls.setDataSource, showTable: true }
    this.popup = selectLayer(FeaturelayerSourcePopup, options, ({ name = '', url, definition }, clause) => {
      const { tr: row } = this.table.putEntry({ url, name, mode: 'count' })
      if (!row) return
      this.showCount()
      const panel = this.openPanel(row)
      panel.setNewLayerDefinition(name, url, definition as LayerFields, name, clause)
      this.table.selectRow(row)
      row.scrollIntoView({ block: 'nearest' })
      panel.titleBox.focus()
    })
  }
}
