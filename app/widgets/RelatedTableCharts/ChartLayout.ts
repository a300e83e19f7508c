import type Graphic from 'corvane/graphic'
import Chart, { type ChartData as ChartOptions } from 'kesto/controls/Chart'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import showMarkup from 'toolkit/showMarkup'
import { escapeWithin } from 'toolkit/template'
import type ChartData from './ChartData'
import fillTokens from './fillTokens'
import type { ChartConfig, LayerDetails } from './RelatedTableChartsConfig'
import { noField } from './RelatedTableChartsConfig'
import './css/layout.css'

/** The settings and data of one chart. */
export interface LayoutConfig {
  chartConfig: ChartConfig
  chartData: ChartData
  layerDetails?: LayerDetails
  /** The feature whose related records are shown. Its values replace the tokens in the chart's texts. */
  selectedFeature?: Graphic
  /** Whether to show texts as configured, without replacing tokens. */
  isPreview?: boolean
}

const template = `
<div class="corvaneCTLayoutContent">
  <div class="corvaneCTLabels">
    <div class="corvaneCTLayoutHeaderTitle" data-attach-point="layoutHeaderTitle"></div>
    <div class="corvaneCTChartContainer" data-attach-point="chartContainer"></div>
    <div class="corvaneCTChartDescription" data-attach-point="chartDescription"></div>
  </div>
</div>`

/** The vertical space for each bar, in pixels. */
const barSpacing = 30
/** If there are more than `maxBars`, the chart scrolls and shows `barsInView` at a time. */
const maxBars = 100
const barsInView = 16

/** A chart of related records between its title and its description. */
export default class ChartLayout extends Control {
  private chartContainer = this.attached('chartContainer')

  constructor(
    private nls: { errMsgNoFeaturesFound: string },
    private config: LayoutConfig,
    node?: HTMLElement,
  ) {
    super({ template, baseClass: 'kesto-widget-RelatedTableCharts-layout' }, node)
  }

  override startup(): void {
    super.startup()
    const { chartTitle = '', description = '', chartType } = this.config.chartConfig
    const title = this.attached('layoutHeaderTitle')
    this.showText(title, chartTitle)
    title.title = title.textContent
    this.showText(this.attached('chartDescription'), description)
    const data =
      chartType === 'BarChart'
        ? this.createBarData()
        : chartType === 'PieChart'
          ? this.createPieData()
          : undefined
    if (data) this.own(new Chart(data)).placeAt(this.chartContainer)
    else this.chartContainer.textContent = this.nls.errMsgNoFeaturesFound
  }

  private showText(node: HTMLElement, text: string): void {
    const markup = this.config.isPreview
      ? text
      : this.replaceTokens(text.replace(/\r\n?|\n/g, '<br>'), escapeWithin)
    showMarkup(node, markup)
    node.hidden = !markup
  }

  /** Replaces tokens in the text with the selected feature's values. */
  private replaceTokens(text: string, format?: typeof escapeWithin): string {
    const { selectedFeature, layerDetails } = this.config
    return fillTokens(text, selectedFeature?.attributes ?? {}, layerDetails?.polygonLayerInfo.fields, format)
  }

  private axisTitle(text = ''): string {
    return this.config.isPreview ? text : stripHTML(this.replaceTokens(text.replace(/\s+/g, ' ')))
  }

  private createBarData(): ChartOptions {
    const { labelXAxis, labelYAxis } = this.config.chartConfig
    const { length } = this.config.chartData.chartSeries
    const isScrolling = length > maxBars
    const height = barSpacing * (isScrolling ? barsInView : Math.max(1, length))
    this.chartContainer.style.blockSize = `${height <= 150 ? height + 100 : height}px`
    const hasLabels = !this.config.isPreview
    return {
      ...this.createData('bar'),
      barSizes: [10, 15],
      maxLabelLength: 30,
      fromZero: true,
      ...(isScrolling && { categorySize: barSpacing }),
      valueAxis: { title: this.axisTitle(labelXAxis), hasLabels },
      categoryAxis: { title: this.axisTitle(labelYAxis), hasLabels },
    }
  }

  private createPieData(): ChartOptions {
    return {
      ...this.createData('pie'),
      maxLabelLength: 20,
      startAngle: 80,
      radius: (width) => Math.min(100, Math.max(45, (width - 180) / 2)),
      sliceLabels: this.config.chartConfig.labelField !== noField,
    }
  }

  private createData(kind: 'bar' | 'pie'): ChartOptions {
    const { chartConfig, chartData, layerDetails, isPreview } = this.config
    const { chartSeries, chartLabels, fill, selectedTheme } = chartData
    const { sectionTitle, dataSeriesField = '' } = chartConfig
    const field = layerDetails?.relatedLayerInfo.fields?.find(({ name }) => name === dataSeriesField)
    return {
      kind,
      label: stripHTML(sectionTitle),
      categories: chartLabels.map(({ text }) => text),
      series: [{ name: field?.alias || dataSeriesField, values: chartSeries.map(({ y }) => y) }],
      colors: fill ? [fill] : selectedTheme,
      categoryColors: chartSeries.map((point) => point.fill),
      formatTooltip: ({ category }) => {
        const { text, tooltip } = chartSeries[category]!
        return isPreview ? [text] : [text, tooltip].filter(Boolean)
      },
    }
  }
}
