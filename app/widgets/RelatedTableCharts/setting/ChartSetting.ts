import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import TabContainer3 from 'kesto/controls/TabContainer3'
import SettingForm from 'kesto/SettingForm'
import ChartLayout from '../ChartLayout'
import completeChart, { isNumeric } from '../defaults'
import type { ChartConfig, LayerDetails } from '../RelatedTableChartsConfig'
import ChartColorChoice from './ChartColorChoice'
import template from './ChartSetting.html?raw'
import createPreviewData from './createPreviewData'
import FieldSelector from './FieldSelector'
import { createFieldList } from './fields'
import type texts from './nls/strings.json'

interface Options extends SettingOptions {
  layerDetails: LayerDetails
  config: ChartConfig & Record<string, unknown>
}

/** The settings of one chart, with a preview. */
export default class ChartSetting extends SettingForm<
  ChartConfig & Record<string, unknown>,
  (typeof texts)['ChartSetting']
> {
  static override baseClass = 'kesto-widget-RelatedTableCharts-chart-setting'
  static override templateString = template

  declare layerDetails: LayerDetails
  sectionTitle = this.bound(
    'sectionTitle',
    this.textBox('sectionTitle', 'sectionTitle', {
      required: true,
      trim: true,
      invalidMessage: this.nls.errMsgSectionTitle,
    }),
  )
  chartTitle = this.bound('chartTitle', this.setUpTextField('chartTitle'))
  description = this.bound('description', this.setUpTextField('description'))
  chartType = this.bound(
    'chartType',
    this.createRadioGroup('chartType', { BarChart: 'barChart', PieChart: 'pieChart' }),
  )
  dataSeriesField = this.bound(
    'dataSeriesField',
    createFieldList(
      this.attached<HTMLSelectElement>('dataSeriesField'),
      this.relatedFields.filter(isNumeric),
    ),
  )
  labelField = this.bound(
    'labelField',
    createFieldList(
      this.attached<HTMLSelectElement>('labelField'),
      this.relatedFields,
      this.nls.defaultFieldSelectLabel,
    ),
  )
  chartColor = this.bound('chartColor', this.makeColorChoice())
  labelXAxis = this.bound('labelXAxis', this.setUpTextField('labelXAxis'))
  labelYAxis = this.bound('labelYAxis', this.setUpTextField('labelYAxis'))

  private layoutNode = this.attached('layoutNode')
  private preview: ChartLayout | null = null
  private tabs: TabContainer3

  constructor(options: Options) {
    super(options)
    const { nls } = this
    this.tabs = this.own(
      new TabContainer3(
        {
          tabs: [
            { title: nls.settingTabTitle, content: this.attached('settingNode') },
            { title: nls.layoutTabTitle, content: this.layoutNode },
          ],
        },
        this.attached('tabs'),
      ),
    )
    this.tabs.on('tabChanged', (title) => title === nls.layoutTabTitle && this._updatePreview())
    this.listen(this.sectionTitle.inputNode, 'input', () =>
      this.emit('sectionTitleChanged', this.sectionTitle.value),
    )
    this.chartType.on('change', ({ value }) => {
      for (const row of ['xAxisRow', 'yAxisRow']) this.attached(row).hidden = value === 'PieChart'
    })
  }

  protected override complete(config: Partial<ChartConfig>) {
    return completeChart(this.layerDetails, config) as ChartConfig & Record<string, unknown>
  }

  override getConfig(): (ChartConfig & Record<string, unknown>) | false {
    // Show the tab with the invalid setting, so that the user can correct it.
    if (!this.sectionTitle.isValid() || !this.chartColor.validate())
      this.tabs.selectTab(this.nls.settingTabTitle)
    return super.getConfig()
  }

  /** Redraws the preview. It has sample values, because the real ones depend on the location. */
  _updatePreview(): void {
    const texts = {
      sectionTitle: this.sectionTitle.value,
      chartTitle: this.chartTitle.value,
      description: this.description.value,
      chartType: this.chartType.value,
      labelXAxis: this.labelXAxis.value,
      labelYAxis: this.labelYAxis.value,
    }
    const fields = {
      dataSeriesField: this.dataSeriesField.getValue(),
      labelField: this.labelField.getValue(),
    }
    this.preview?.destroy()
    this.preview = this.own(
      new ChartLayout(
        { errMsgNoFeaturesFound: '' },
        { isPreview: true, ...createPreviewData({ ...texts, ...fields }) },
      ),
    )
    this.preview.placeAt(this.layoutNode).startup()
  }

  private get relatedFields() {
    return this.layerDetails.relatedLayerInfo.fields ?? []
  }

  private setUpTextField(name: string): HTMLInputElement | HTMLTextAreaElement {
    const node = this.attached<HTMLInputElement>(name)
    const { fields = [] } = this.layerDetails.polygonLayerInfo
    if (fields.length) this.own(new FieldSelector(this.nls.addField, fields, node))
    return node
  }

  private makeColorChoice(): ChartColorChoice {
    const { nls, layerDetails, id } = this
    const choice = this.own(new ChartColorChoice({ nls, layerDetails, id: `${id}_color` }))
    return choice.placeAt(this.attached('chartColor'))
  }
}
