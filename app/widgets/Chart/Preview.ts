import type Graphic from 'corvane/graphic'
import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import Chart, { type ChartData, type ChartKind } from 'kesto/controls/Chart'
import TooltipDialog from 'kesto/controls/TooltipDialog'
import showIncompleteNote from 'kesto/utils/showIncompleteNote'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows } from 'toolkit/navigateWithArrows'
import { type ChartRecord, type ChartTask, kindsOf } from './ChartConfig'
import Parameters, { type ParametersTexts } from './common/Parameters'
import { colorsOf } from './common/palettes'
import createChartData from './createChartData'
import createChartItems, { type ChartItem } from './createChartItems'
import FeatureHighlight from './FeatureHighlight'
import getPopupFormats from './getPopupFormats'
import type texts from './nls/strings.json'
import ValueFormatter, { type LayerDefinition } from './ValueFormatter'
import './css/preview.css'

/** The texts for charts and their options. */
export type PreviewTexts = ParametersTexts &
  Pick<typeof texts, 'category' | 'chartParams' | 'count' | 'enlarge' | 'noResults' | 'noValue' | ChartKind>

export interface PreviewOptions {
  nls: PreviewTexts
  /** With a map, the chart marks features there and zooms to them, and the user can change how it looks. */
  map?: CorvaneMap | null
  /** Whether each category gets enough room, so that the chart scrolls. */
  isBigPreview?: boolean
  showZoomIcon?: boolean
  /** Without a map, only this many features are charted. */
  maxPreviewFeaturesCount?: number
}

export interface ChartArgs {
  config: ChartTask
  /** If `isComplete` is false, the service has more features than it returned. */
  featureSet: { features: Graphic[]; isComplete?: boolean }
  layerDefinition: LayerDefinition
  /** The layer that shows the features on the map. */
  resultLayer?: GraphicsLayer | null
  /** The chart type to show first, if the chart has it. */
  initialKind?: ChartKind
}

const template = `
<div class="kesto-chart-preview">
  <section class="results-section" data-attach-point="resultsSection" hidden>
    <div class="results-header">
      <h3 class="chart-title" data-attach-point="chartTitle"></h3>
      <div class="paging-section" role="tablist" data-attach-point="pagingNode"></div>
      <button type="button" class="zoomin" title="\${enlarge}" aria-label="\${enlarge}" data-attach-point="zoominNode"></button>
      <button type="button" class="settings" title="\${chartParams}" aria-label="\${chartParams}" aria-haspopup="dialog" data-attach-point="settingsNode"></button>
    </div>
    <div class="chart-section" data-attach-point="chartSection">
      <button type="button" class="left-arrow arrow" data-attach-point="leftArrow"></button>
      <div class="chart-container" data-attach-point="chartContainer"></div>
      <button type="button" class="right-arrow arrow" data-attach-point="rightArrow"></button>
    </div>
    <p class="chart-description" data-attach-point="chartDescription"></p>
    <p class="part" role="status" data-attach-point="incompleteNode"></p>
  </section>
  <p class="noresults-section" role="status" data-attach-point="noresultsSection" hidden>\${noResults}</p>
</div>`

/** Pixels for each category in a chart that scrolls. */
const scrollingCategorySize = 16.5

/** The charts of a task, one at a time. They show the features that its query has found. */
export default class Preview extends Control<{ zoomin: object }> {
  onZoomin = this.hook('zoomin')
  config: ChartTask | null = null
  currentChartIndex = -1

  private nls: PreviewTexts
  private resultsSection = this.attached('resultsSection')
  private settingsNode = this.attached('settingsNode')
  private chart?: Chart
  private kinds: ChartKind[] = []
  /** The settings for each chart type, including the user's changes. */
  private chartSettings: Partial<Record<ChartKind, ChartRecord>> = {}
  private items: ChartItem<Graphic>[] = []
  private formatter?: ValueFormatter
  private highlight?: FeatureHighlight
  private dialog?: TooltipDialog

  constructor(private options: PreviewOptions) {
    super({ template, texts: options.nls })
    const { map, showZoomIcon, isBigPreview = false, nls } = options
    this.nls = nls
    this.domNode.classList.toggle('big-preview', isBigPreview)
    this.settingsNode.hidden = !map
    this.attached('zoominNode').hidden = !showZoomIcon
    this.listen(this.attached('zoominNode'), 'click', () => this.onZoomin())
    this.listen(this.settingsNode, 'click', () => this.toggleParameters())
    for (const [name, step, label] of [
      ['leftArrow', -1, kestoNls.panel.previous],
      ['rightArrow', 1, kestoNls.panel.next],
    ] as const) {
      Object.assign(this.attached(name), { title: label, ariaLabel: label })
      this.listen(this.attached(name), 'click', () => this.showChart(this.currentChartIndex + step))
    }
    this.own(navigateWithArrows(this.attached('pagingNode'), 'button', horizontalArrows))
    this.own({ remove: () => this.clear() })
  }

  /** If the charts can't be drawn, logs the error to the console. */
  createCharts(args: ChartArgs): void {
    this.clear()
    try {
      this.show(args)
    } catch (error) {
      console.error(`The chart "${args.config.name}" can't be drawn.`, error)
    }
  }

  clear(): void {
    this.dialog?.destroy()
    this.highlight?.unmark()
    this.chart?.destroy()
    this.chart = this.highlight = this.dialog = this.formatter = undefined
    this.config = null
    this.items = this.kinds = []
    this.chartSettings = {}
    this.currentChartIndex = -1
    this.attached('pagingNode').replaceChildren()
    this.resultsSection.hidden = this.attached('noresultsSection').hidden = true
  }

  get currentKind(): ChartKind | undefined {
    return this.kinds[this.currentChartIndex]
  }

  /** The configuration, including the user's changes. */
  get currentConfig(): ChartTask | null {
    return this.config && { ...this.config, ...this.chartSettings }
  }

  override resize(): void {
    this.chart?.resize()
  }

  private show({ config, featureSet, layerDefinition, resultLayer, initialKind }: ChartArgs): void {
    const { map, maxPreviewFeaturesCount = 1000 } = this.options
    const features = map ? featureSet.features : featureSet.features.slice(0, maxPreviewFeaturesCount)
    this.attached('noresultsSection').hidden = !!features.length
    if (!features.length) return
    this.resultsSection.hidden = false
    showIncompleteNote(this.attached('incompleteNode'), featureSet.isComplete)
    this.config = config
    const title = stripHTML(config.name)
    Object.assign(this.attached('chartTitle'), { textContent: title, title })
    this.attached('chartDescription').textContent = stripHTML(config.description)

    const layers = map?.itemInfo?.itemData?.operationalLayers
    this.formatter = new ValueFormatter(
      layerDefinition,
      features,
      getPopupFormats(config.url, layers, layerDefinition.fields),
    )
    this.items = createChartItems(config, features, this.formatter)
    if (map && resultLayer)
      this.highlight = new FeatureHighlight(map, resultLayer, config, layerDefinition.geometryType ?? '')
    this.kinds = kindsOf(config)
    for (const kind of this.kinds)
      this.chartSettings[kind] = { ...config[kind], colors: colorsOf(kind, config[kind]!) }
    this.attached('pagingNode').append(...this.kinds.map((kind, index) => this.makeTab(kind, index)))
    this.attached('chartSection').classList.toggle('single', this.kinds.length < 2)
    this.showChart(Math.max(0, this.kinds.indexOf(initialKind!)))
  }

  private makeTab(kind: ChartKind, index: number): HTMLElement {
    const label = this.nls[kind]
    const tab = make('button', `paging-a ${kind}`, {
      type: 'button',
      role: 'tab',
      title: label,
      ariaLabel: label,
    })
    tab.addEventListener('click', () => this.showChart(index))
    return tab
  }

  /** Shows a chart. After the last one comes the first. */
  private showChart(index: number): void {
    const { length } = this.kinds
    if (!length) return
    this.dialog?.destroy()
    this.dialog = undefined
    this.currentChartIndex = (index + length) % length
    for (const [i, tab] of [...this.attached('pagingNode').children].entries()) {
      const isSelected = i === this.currentChartIndex
      tab.classList.toggle('selected', isSelected)
      tab.ariaSelected = String(isSelected)
      ;(tab as HTMLElement).tabIndex = isSelected ? 0 : -1
    }
    this.drawChart()
  }

  private drawChart(): void {
    const kind = this.kinds[this.currentChartIndex]!
    const { config, formatter, items, nls } = this
    const data: ChartData = createChartData(kind, config!, items, formatter!, nls, this.chartSettings[kind]!)
    if (this.options.isBigPreview && config!.mode !== 'field') data.categorySize = scrollingCategorySize
    if (this.chart) this.chart.setData(data)
    else this.chart = this.makeChart(data)
  }

  private makeChart(data: ChartData): Chart {
    const chart = new Chart(data).placeAt(this.attached('chartContainer'))
    const featuresOf = (category: number) => this.items[category]?.features ?? []
    chart.on('point-over', ({ category }) => this.highlight?.mark(featuresOf(category)))
    chart.on('point-out', () => this.highlight?.unmark())
    chart.on('point-press', ({ category }) => void this.highlight?.goTo(featuresOf(category)))
    return chart
  }

  private toggleParameters(): void {
    const kind = this.kinds[this.currentChartIndex]
    if (!kind) return
    if (!this.dialog) {
      const { nls } = this
      const content = new Parameters({ type: kind, config: this.chartSettings[kind], isInWidget: true, nls })
      content.on('change', (record) => {
        this.chartSettings[kind] = record
        this.drawChart()
      })
      this.dialog = new TooltipDialog({ content, label: nls.chartParams })
      this.dialog.own(content)
    }
    this.dialog.toggle(this.settingsNode)
  }
}
