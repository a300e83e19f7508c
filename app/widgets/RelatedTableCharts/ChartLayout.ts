import type Graphic from 'corvane/graphic'
import Chart, { type ChartData as Drawn } from 'kesto/controls/Chart'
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
const barRoom = 30
/** If there are more than `mostBars`, the chart scrolls and shows `barsInView` at a time. */
const mostBars = 100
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
    this.fill(title, chartTitle)
    title.title = title.textContent
    this.fill(this.attached('chartDescription'), description)
    const data =
      chartType === 'BarChart' ? this.makeBars() : chartType === 'PieChart' ? this.makePie() : undefined
    if (data) this.own(new Chart(data)).placeAt(this.chartContainer)
    else this.chartContainer.textContent = this.nls.errMsgNoFeaturesFound
  }

  private fill(node: HTMLElement, text: string): void {
    const markup = this.config.isPreview
      ? text
      : this.complete(text.replace(/\r\n?|\n/g, '<br>'), escapeWithin)
    showMarkup(node, markup)
    node.hidden = !markup
  }

  /** Replaces tokens in the text with the selected feature's values. */
  private complete(text: string, write?: typeof escapeWithin): string {
    const { selectedFeature, layerDetails } = this.config
    return fillTokens(text, selectedFeature?.attributes ?? {}, layerDetails?.polygonLayerInfo.fields, write)
  }

  private axisTitle(text = ''): string {
    return this.config.isPreview ? text : stripHTML(this.complete(text.replace(/\s+/g, ' ')))
  }

  private makeBars(): Drawn {
    const { labelXAxis, labelYAxis } = this.config.chartConfig
    const { length } = this.config.chartData.chartSeries
    const scrolls = length > mostBars
    const height = barRoom * (scrolls ? barsInView : Math.max(1, length))
    this.chartContainer.style.blockSize = `${height <= 150 ? height + 100 : height}px`
    const hasLabels = !this.config.isPreview
    return {
      ...this.makeData('bar'),
      barSizes: [10, 15],
      longestLabel: 30,
      fromZero: true,
      ...(scrolls && { categoryRoom: barRoom }),
      valueAxis: { title: this.axisTitle(labelXAxis), hasLabels },
      categoryAxis: { title: this.axisTitle(labelYAxis), hasLabels },
    }
  }

  private makePie(): Drawn {
    return {
      ...this.makeData('pie'),
      longestLabel: 20,
      startAngle: 80,
      radius: (width) => Math.min(100, Math.max(45, (width - 180) / 2)),
      sliceLabels: this.config.chartConfig.labelField !== noField,
    }
  }

  private makeData(kind: 'bar' | 'pie'): Drawn {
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
      describe: ({ category }) => {
        const { text, tooltip } = chartSeries[category]!
        return isPreview ? [text] : [text, tooltip].filter(Boolean)
      },
    }
  }
}
