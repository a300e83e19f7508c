import type DashboardResult from 'corvane/tasks/vettra/DashboardResult'
import ReviewerLifecycle from 'corvane/tasks/vettra/ReviewerLifecycle'
import Chart, { type ChartData } from 'kesto/controls/Chart'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import getChartPage, { type ChartEntry } from './getChartPage'
import type texts from './nls/strings.json'
import type { ColorMap } from './ReviewerMapHelper'

interface Counts {
  result: DashboardResult
  /** The field's name for users. */
  alias: string
  colorMap: ColorMap
}

const kinds = ['pieChart', 'barsChart'] as const
type Kind = (typeof kinds)[number]

const template = `
<div>
  <div class="head">
    <h3 data-attach-point="chartTitle"></h3>
    <ul class="paging" data-attach-point="pagingUl"></ul>
  </div>
  <div data-attach-point="chartsNode">
    <div class="chart-div" data-attach-point="chartContainer"></div>
    <ul class="legend" data-attach-point="legend"></ul>
    <button type="button" class="kesto-btn kesto-btn-vacation otherBackButton" hidden data-attach-point="backButton">\${backButton}</button>
  </div>
</div>`

const otherColor = '#000000'
const unknownColor = '#1f77b4'

/**
 * Shows counts as a pie or bar chart. Values that don't fit are combined in one entry, which leads to the next page.
 */
export default class DashboardCharts extends Control {
  #chart: Chart | null = null
  #kind: Kind = 'pieChart'
  #counts: Counts | null = null
  #pageIndex = 0
  #entries: ChartEntry[] = []

  constructor(
    private pageSize: number,
    private nls: typeof texts,
    node: HTMLElement,
  ) {
    super({ template, texts: nls, baseClass: 'charts' }, node)
    for (const kind of kinds) {
      const button = make('button', '', { type: 'button', textContent: nls[kind] })
      this.listen(button, 'click', () => this.#selectKind(kind))
      const item = make('li')
      item.append(button)
      this.attached('pagingUl').append(item)
    }
    this.listen(this.attached('backButton'), 'click', () => this.#showPage(this.#pageIndex - 1))
    this.#updateKindButtons()
    this.clear()
  }

  show(counts: Counts): void {
    this.#counts = counts
    this.attached('chartTitle').textContent = this.nls.resultsBy + counts.alias
    this.#showCharts(true)
    this.#showPage(0)
  }

  clear(title = ''): void {
    this.#chart?.destroy()
    this.#chart = this.#counts = null
    this.attached('chartTitle').textContent = title
    this.#showCharts(false)
  }

  override resize(): void {
    this.#chart?.resize()
  }

  #showCharts(isShown: boolean): void {
    for (const part of ['pagingUl', 'chartsNode']) this.attached(part).hidden = !isShown
  }

  #showPage(pageIndex: number): void {
    this.#pageIndex = pageIndex
    this.#entries = getChartPage(this.#counts!.result, this.pageSize, pageIndex)
    this.attached('backButton').hidden = !pageIndex
    this.attached('legend').replaceChildren(...this.#entries.map((entry) => this.#createLegendItem(entry)))
    this.#draw()
  }

  #selectKind(kind: Kind): void {
    this.#kind = kind
    this.#updateKindButtons()
    this.#draw()
  }

  #updateKindButtons(): void {
    for (const [index, item] of [...this.attached('pagingUl').children].entries()) {
      const isShown = kinds[index] === this.#kind
      item.classList.toggle('selected', isShown)
      item.firstElementChild!.ariaPressed = String(isShown)
    }
  }

  #draw(): void {
    const data = this.#createData()
    if (this.#chart) {
      this.#chart.setData(data)
      return
    }
    this.#chart = this.own(new Chart(data)).placeAt(this.attached('chartContainer'))
    this.#chart.on('point-press', ({ category }) => {
      if (this.#orderedEntries[category]?.isOther) this.#showPage(this.#pageIndex + 1)
    })
  }

  /** The entries in the order of the chart, where the first bar is at the bottom. */
  get #orderedEntries(): ChartEntry[] {
    return this.#kind === 'pieChart' ? this.#entries : this.#entries.toReversed()
  }

  #createData(): ChartData {
    const { alias } = this.#counts!
    const entries = this.#orderedEntries
    const shared = {
      label: this.nls.resultsBy + alias,
      series: [{ name: alias, values: entries.map(({ count }) => count) }],
      categoryColors: entries.map((entry) => this.#colorOf(entry)),
      formatTooltip: ({ category }: { category: number }) => {
        const entry = entries[category]!
        return [`${this.#labelOf(entry)}: ${entry.count}`]
      },
    }
    if (this.#kind === 'barsChart') {
      const categories = entries.map(({ value, isOther }) =>
        isOther ? this.nls.OtherCategory : String(value),
      )
      return { ...shared, kind: 'bar', categories, barSizes: [1, 15] }
    }
    return {
      ...shared,
      kind: 'pie',
      radius: () => 80,
      categories: entries.map((entry) => this.#labelOf(entry)),
      sliceLabels: entries.map(({ count }) => String(count)),
    }
  }

  #createLegendItem(entry: ChartEntry): HTMLElement {
    const item = make('li')
    const label = this.#labelOf(entry)
    const text = entry.isOther
      ? make('button', '', { type: 'button', textContent: label })
      : make('span', '', { textContent: label, dir: 'auto' })
    if (entry.isOther) text.onclick = () => this.#showPage(this.#pageIndex + 1)
    item.style.setProperty('--color', this.#colorOf(entry))
    // The count helps to tell values apart that share a color.
    item.append(text, make('span', 'count', { textContent: String(entry.count) }))
    return item
  }

  #colorOf({ value, isOther }: ChartEntry): string {
    return isOther ? otherColor : (this.#counts!.colorMap.get(String(value)) ?? unknownColor)
  }

  #labelOf({ value, isOther }: ChartEntry): string {
    if (isOther) return this.nls.OtherCategory
    const field = this.#counts!.result.fieldName.toLowerCase()
    const { toLifecycleStatusString, toLifecyclePhaseString } = ReviewerLifecycle
    const name =
      field === 'lifecyclestatus'
        ? toLifecycleStatusString(value)
        : field === 'lifecyclephase'
          ? toLifecyclePhaseString(value)
          : null
    return name ?? String(value)
  }
}
