import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import Message from 'kesto/controls/Message'
import SimpleTable from 'kesto/controls/SimpleTable'
import SymbolField from 'kesto/controls/SymbolField'
import { updateWithoutRenderer } from 'kesto/places/layerDetails'
import SettingForm from 'kesto/SettingForm'
import NumberBox from 'toolkit/NumberBox'
import completeChart from '../defaults'
import type RelatedTableChartsConfig from '../RelatedTableChartsConfig'
import type { ChartEntry } from '../RelatedTableChartsConfig'
import { locationSymbol } from '../symbols'
import updateChartLayers from '../updateChartLayers'
import ChartSetting from './ChartSetting'
import LayerChooser from './LayerChooser'
import type texts from './nls/strings.json'

type Row = HTMLTableRowElement

/** The list of charts, next to the settings of the selected one or the general settings. */
export default class Setting extends SettingForm<
  RelatedTableChartsConfig & Record<string, unknown>,
  typeof texts
> {
  static override baseClass = 'kesto-widget-RelatedTableCharts-setting'

  chartList = this.own(
    new SimpleTable<ChartEntry>(
      {
        fields: [
          { name: 'name', title: this.nls.chartSettingLabel, type: 'text' },
          { name: 'actions', title: '', type: 'actions', width: 100, actions: ['up', 'down', 'delete'] },
        ],
        toRow: ({ layerDetails, chartConfig }) => ({
          name: completeChart(layerDetails, chartConfig).sectionTitle,
        }),
      },
      this.attached('chartList'),
    ),
  )
  private chooser: LayerChooser | null = null
  /** The form of the selected chart. */
  currentChartSettings: ChartSetting | null = null
  private row: Row | null = null
  charts = this.bound('charts', {
    getValue: () => this.chartList.getValue(),
    setValue: (charts: ChartEntry[] | undefined) => {
      this.close()
      this.chartList.setValue(structuredClone(charts))
      this.selectFirst()
    },
  })
  symbol = this.bound(
    'generalSettings.symbol.graphicLocationSymbol',
    this.own(new SymbolField(locationSymbol(null), this.attached('symbol'))),
    { show: (symbol?: SymbolJSON | null) => symbol ?? undefined },
  )
  refreshInterval = this.bound(
    'generalSettings.refreshInterval',
    this.own(
      new NumberBox(
        {
          value: 0,
          min: 0,
          max: 1440,
          label: this.nls.GeneralSetting.refreshIntervalLabel,
          invalidMessage: this.nls.GeneralSetting.errMsgRefreshInterval,
        },
        this.attached('refreshInterval'),
      ),
    ),
  )

  override postCreate(): void {
    super.postCreate()
    this.own({ remove: () => this.chooser?.popup?.close() })
    this.chartList.on('row-select', (row) => this.select(row))
    this.chartList.on('row-delete', (row) => {
      if (row !== this.row) return
      this.close()
      this.selectFirst()
    })
    this.listen(this.attached('btnAdd'), 'click', () => this._onAddNewClicked())
    this.listen(this.attached('btnGeneral'), 'click', () => this.showGeneralSettings(true))
    this.refreshInterval.on('change', () => {
      if (this.refreshInterval.getValue() === undefined) this.refreshInterval.setValue(0)
    })
  }

  /** Stored details of layers may be out of date, so use those of the web map. */
  protected override complete(config: RelatedTableChartsConfig & Record<string, unknown>) {
    return config.charts
      ? { ...config, charts: updateChartLayers(this.map, config.charts, updateWithoutRenderer) }
      : config
  }

  /** Returns false if a setting is invalid, after telling the user why. */
  override getConfig(): (RelatedTableChartsConfig & Record<string, unknown>) | false {
    if (!this.saveCurrent()) {
      this.showGeneralSettings(false)
      return false
    }
    // Show the invalid setting, so that the user can correct it.
    if (!this.refreshInterval.isValid()) this.showGeneralSettings(true)
    return super.getConfig()
  }

  /** Offers only layers with the first chart's geometry type, because others couldn't be found at the same location. */
  _onAddNewClicked(): void {
    if (!this.saveCurrent()) return
    const { map, appConfig, nls } = this
    const [first] = this.chartList.getValue()
    const chooser = new LayerChooser({ nls: getChooserTexts(nls), map, appConfig })
    this.chooser = chooser
    chooser.geometryType = first?.layerDetails?.polygonLayerInfo?.geometryType ?? '*'
    chooser.openDialog({
      title: nls.layerChooser.title,
      width: 800,
      onOk: () => {
        const details = chooser.getLayerDetails()
        if (!details) {
          new Message({ text: nls.layerChooser.errorInSelectingRelatedLayer })
          return
        }
        chooser.popup?.close()
        const { tr } = this.chartList.putEntry({ layerDetails: details, chartConfig: completeChart(details) })
        if (tr) this.chartList.selectRow(tr)
      },
    })
  }

  private select(row: Row): void {
    this.showGeneralSettings(false)
    if (row === this.row) return
    if (this.saveCurrent()) this.open(row)
    else this.chartList.selectRow(this.row!)
  }

  private open(row: Row): void {
    this.close()
    const { nls, map, appConfig, folderUrl } = this
    const { layerDetails, chartConfig } = this.chartList.entryOf(row)!
    const form = this.own(
      new ChartSetting({
        nls: nls.ChartSetting,
        map,
        appConfig,
        folderUrl,
        layerDetails,
        config: { ...chartConfig },
      }),
    )
    Object.assign(this, { row, currentChartSettings: form })
    form.on('sectionTitleChanged', (name: string) => this.chartList.editRow(row, { name }))
    form.placeAt(this.attached('chartArea')).startup()
  }

  private close(): void {
    this.currentChartSettings?.destroy()
    this.currentChartSettings = this.row = null
  }

  private selectFirst(): void {
    const [first] = this.chartList.getRows()
    if (first) this.chartList.selectRow(first)
  }

  /** Stores the edited chart in the list. Returns false if it's invalid. */
  private saveCurrent(): boolean {
    if (!this.row || !this.currentChartSettings) return true
    const chartConfig = this.currentChartSettings.getConfig()
    if (!chartConfig) return false
    this.chartList.putEntry({ ...this.chartList.entryOf(this.row)!, chartConfig }, this.row)
    return true
  }

  private showGeneralSettings(isShown: boolean): void {
    this.attached('generalArea').classList.toggle('corvaneCTHidden', !isShown)
    this.attached('chartArea').classList.toggle('corvaneCTHidden', isShown)
    this.attached('btnGeneral').ariaPressed = String(isShown)
  }
}

function getChooserTexts({ layerChooser: chooserTexts }: typeof texts) {
  return {
    ...chooserTexts,
    relatedLabel: chooserTexts.selectRelatedTableLayerLabel,
    relatedHint: chooserTexts.selectRelatedTableLayerHintText,
    nothingRelated: chooserTexts.polygonLayerNotHavingRelationships,
    ok: chooserTexts.okButton,
    cancel: chooserTexts.cancelButton,
  }
}
