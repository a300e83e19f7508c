import type Graphic from 'corvane/graphic'
import showIncompleteNote from 'kesto/utils/showIncompleteNote'
import Control from 'toolkit/Control'
import { sanitizeLabel, stripHTML } from 'toolkit/html'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import type ChartData from './ChartData'
import ChartLayout from './ChartLayout'
import type texts from './nls/strings.json'
import type { ChartEntry } from './RelatedTableChartsConfig'

/** The data of one chart for the selected location. */
export interface ChartResult {
  entry: ChartEntry
  selectedFeature?: Graphic
  chartData?: ChartData
  /** False if the service has more records than it returns. */
  isComplete?: boolean
  /** Whether loading failed, so that it's unknown whether there are any records. */
  hasFailed?: boolean
}

/** State that is kept when the user selects another location. */
export interface PanesState {
  /** The keys of all open panes: "Chart" and the chart's index. */
  openPanels: string[]
  highlightedChartIndex: number
  /** The color of the line beside the highlighted pane's title. */
  selectedThemeColor: string
}

interface Events {
  chartSelected: number
  'try-again': object
}

interface Pane {
  title: HTMLButtonElement
  content: HTMLElement
  /** Undefined if there is no data. */
  layout?: ChartLayout
}

const keyOf = (index: number) => `Chart${index}`

/** A list of collapsible panes, one for each chart. The map shows the highlighted one, which was opened last. */
export default class Accordion extends Control<Events> {
  #panes: Pane[] = []

  constructor(
    private nls: typeof texts,
    private results: ChartResult[],
    private state: PanesState,
  ) {
    super({ baseClass: 'corvaneCTAccordionWrapper' })
  }

  initAccordionPane(): void {
    const { results, state } = this
    this.#panes = results.map((result, index) => this.makePane(result, index))
    const hasData = (index: number) => !!results[index]?.chartData
    // Panes that were open before may have no data at this location.
    const isAnyShown = results.some((_, index) => hasData(index) && this.isOpen(index))
    const first = results.findIndex(({ chartData }) => chartData)
    if (!hasData(state.highlightedChartIndex) && !isAnyShown && first >= 0)
      state.highlightedChartIndex = first
    this.markAsOpen(state.highlightedChartIndex)
    for (const index of results.keys()) if (this.isOpen(index)) this.toggle(index, true)
  }

  /** The index of the pane that has the keyboard focus, or -1. */
  get focusedPane(): number {
    const { activeElement } = document
    return this.#panes.findIndex(
      ({ title, content }) => title === activeElement || content.contains(activeElement),
    )
  }

  focusPane(index: number): void {
    this.#panes[index]?.title.focus({ preventScroll: true })
  }

  private makePane(result: ChartResult, index: number): Pane {
    const { chartData, entry, hasFailed } = result
    const { chartConfig, layerDetails } = entry
    const heading = sanitizeLabel(chartConfig.sectionTitle, layerDetails.polygonLayerInfo.title)
    const row = make('section', 'corvaneCTChartRow')
    row.setAttribute('chartIndex', keyOf(index))
    const title = make('button', 'corvaneCTChartTitle', {
      type: 'button',
      title: stripHTML(heading),
      ariaExpanded: 'false',
      disabled: !chartData,
    })
    // Use a single element, because the button would drop spaces between several.
    title.append(showMarkup(make('span'), heading))
    const content = make('div', 'corvaneCTChartContent corvaneCTHidden')
    row.append(title, content)
    this.domNode.append(row)
    if (chartData) {
      this.listen(title, 'click', () => this.handleClick(index))
      const layout = this.own(new ChartLayout(this.nls, { ...entry, ...result, chartData }))
      layout.placeAt(content)
      content.append(showIncompleteNote(make('p', 'note'), result.isComplete))
      return { title, content, layout }
    }
    row.classList.add('corvaneCTDisabledRow')
    row.append(hasFailed ? this.createErrorNote() : make('p', 'note', { textContent: this.nls.noRecords }))
    return { title, content }
  }

  private createErrorNote(): HTMLElement {
    const failure = make('p', 'note kesto-state-error-text', { textContent: `${this.nls.chartFailed} ` })
    const button = make('button', '', { type: 'button', textContent: loadingTexts.tryAgain })
    this.listen(button, 'click', () => this.emit('try-again', {}))
    failure.append(button)
    return failure
  }

  private handleClick(index: number): void {
    const { state } = this
    const isHighlighted = index === state.highlightedChartIndex
    if (this.isOpen(index) && isHighlighted) {
      this.toggle(index, false)
      return
    }
    state.highlightedChartIndex = index
    if (this.isOpen(index)) this.highlight(index)
    else this.toggle(index, true)
  }

  private isOpen(index: number): boolean {
    return this.state.openPanels.includes(keyOf(index))
  }

  private markAsOpen(index: number): void {
    if (!this.isOpen(index)) this.state.openPanels.push(keyOf(index))
  }

  private toggle(index: number, isOpen: boolean): void {
    const { openPanels, highlightedChartIndex } = this.state
    const { title, content, layout } = this.#panes[index]!
    if (isOpen) this.markAsOpen(index)
    else openPanels.splice(openPanels.indexOf(keyOf(index)), 1)
    if (!layout) return
    content.classList.toggle('corvaneCTHidden', !isOpen)
    title.classList.toggle('corvaneCTChartSelected', isOpen)
    title.ariaExpanded = String(isOpen)
    // Draw a chart only when its pane opens for the first time.
    if (isOpen && !layout.started) layout.startup()
    if (isOpen && index === highlightedChartIndex) this.highlight(index)
  }

  private highlight(index: number): void {
    this.emit('chartSelected', index)
    for (const [i, { title }] of this.#panes.entries()) {
      const isHighlighted = i === index
      title.classList.toggle('corvaneCTChartHighlighted', isHighlighted)
      title.classList.toggle('corvaneCTSelectedChartBorder', isHighlighted)
      title.style.borderColor = isHighlighted ? this.state.selectedThemeColor : ''
    }
  }
}
