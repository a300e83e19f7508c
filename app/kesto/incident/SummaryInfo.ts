import asRecordOf from 'corvane/controls/search/asRecordOf'
import type Polygon from 'corvane/geometry/Polygon'
import Graphic from 'corvane/graphic'
import { numberFormat } from 'toolkit/formats'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import CSVUtils from '../CSVUtils'
import noteIncomplete from '../utils/noteIncomplete'
import showFailure from '../utils/showFailure'
import type { Measure } from './IncidentConfig'
import InfoTab from './InfoTab'
import type Source from './Source'
import Totals, { squareUnits, statisticsOf } from './statistics'

/** Summarizes the features in the buffer, and updates the totals while they load. */
export default class SummaryInfo extends InfoTab {
  private totals: Totals | null = null
  private figures: HTMLElement[] = []
  /** Whether none of the layers has the field of a figure anymore. */
  private isLost: boolean[] = []
  /** The first column. It shows the progress at first, and then the download button. */
  private first = this.part('div', 'col')

  override clear(): void {
    this.stopLoading(this.first)
    super.clear()
  }

  updateForIncident(_incident: Graphic, buffer: Graphic | null): void {
    if (!buffer) {
      this.askForBuffer()
      return
    }
    this.clear()
    const area = buffer.geometry as Polygon
    const { first } = this
    first.replaceChildren()
    const content = this.part('div', '_tabPanelContent')
    content.append(first)
    this.domNode.replaceChildren(content)
    const ask = async (signal: AbortSignal) => {
      const sources = await this.openSources()
      signal.throwIfAborted()
      if (!sources.length) return null
      const totals = this.begin(sources, area)
      const sourceOf = new Map<Graphic, Source>()
      const note = this.part('div', 'colSmall', { hidden: !this.remark })
      showFailure(note.appendChild(make('div')), this.remark)
      content.replaceChildren(first, note, ...this.figures.map((figure) => figure.parentElement!))
      try {
        for (const source of sources)
          for await (const features of source.read(area, this.query(source), signal)) {
            for (const feature of features) sourceOf.set(feature, source)
            totals.add(features)
            this.showTotals()
          }
      } catch (error) {
        // Remove partial totals, because they would look complete. If another update has canceled this one, the tab
        // already shows the new one.
        if (!signal.aborted) content.replaceChildren(first)
        throw error
      }
      signal.throwIfAborted()
      totals.order()
      this.showTotals()
      if (this.parent.config.summaryDisplayEnabled) this.draw(totals, sourceOf)
      return { totals, isWhole: sources.every((source) => source.isWhole) }
    }
    const show = (answer: { totals: Totals; isWhole: boolean } | null) => {
      if (!answer) {
        this.say(this.parent.nls.noFeaturesFound)
        return
      }
      first.append(this.downloadButton(answer.totals.features, () => this._exportToCSV()))
      first.append(noteIncomplete(make('p'), answer.isWhole))
      content.classList.remove('partial')
    }
    content.classList.add('partial')
    void this.load(ask, show, first)
  }

  /** Draws the features as in their own layer, with its pop-up. */
  private draw({ features }: Totals, sourceOf: Map<Graphic, Source>): void {
    const sources = new Set(sourceOf.values())
    const [first] = sources
    this.marks.setRenderer(first?.layer.renderer ?? null)
    const templates = new Map(
      [...sources].map(({ info, layer }) => {
        const template = info.getInfoTemplate()
        return [layer, template && asRecordOf(layer, template)]
      }),
    )
    for (const feature of features) {
      const { layer } = sourceOf.get(feature)!
      const symbol = layer === first!.layer ? null : layer._getSymbol(feature)
      this.marks.add(new Graphic(feature.geometry, symbol, feature.attributes, templates.get(layer)))
    }
  }

  private begin(sources: Source[], area: Polygon): Totals {
    const { distanceUnits, distanceSettings } = this.parent.config
    const units = { length: distanceSettings[distanceUnits], area: squareUnits[distanceUnits] }
    const totals = new Totals(statisticsOf(this.tab, sources, this.parent.nls.count), area, units)
    this.totals = totals
    this.isLost = totals.statistics.map(
      ({ type, field }) =>
        !/count|area|length/.test(type) && !sources.some((source) => source.known([field]).length),
    )
    const unit = this.parent.nls[distanceUnits]
    const unitOf: Partial<Record<Measure, string>> = { length: ` (${unit})`, area: ` (${unit}²)` }
    const { sum, avg, min, max } = this.parent.nls
    const kindOf: Partial<Record<Measure, string>> = { sum, avg, min, max }
    this.figures = totals.statistics.map(({ alias, type }, index) => {
      const column = this.part('div', 'col', { id: `${this.parent.twin.ids}Demographics_${index}` })
      const label = showMarkup(make('div', 'label', { dir: 'auto' }), alias)
      label.prepend(kindOf[type] ? `${kindOf[type]} ` : '')
      label.append(unitOf[type] ?? '')
      const figure = make('div', 'colSummary')
      column.append(label, figure)
      return figure
    })
    return totals
  }

  private query(source: Source) {
    const { statistics } = this.totals!
    const measures = statistics.some(({ type }) => type === 'area' || type === 'length')
    const isDrawn = !!this.parent.config.summaryDisplayEnabled
    const names = [source.layer.objectIdField, ...statistics.map(({ field }) => field)]
    return {
      outFields: isDrawn || this.parent.exportsAll ? ['*'] : source.known(names),
      returnGeometry: measures || isDrawn,
    }
  }

  private showTotals(): void {
    const { statistics } = this.totals!
    for (const [index, value] of this.totals!.values().entries()) {
      const isMeasure = /area|length/.test(statistics[index]!.type)
      const isExact = this.parent.twin.tellsDecimals ? isMeasure : value < 100
      const shown = isExact ? value : Math.round(value)
      const text = numberFormat({ maximumFractionDigits: 3 }).format(shown)
      this.figures[index]!.textContent = this.isLost[index] ? '–' : text
    }
  }

  _exportToCSV(): void {
    const { features, statistics } = this.totals!
    if (!features.length) return
    const records = features.map(({ attributes }) => attributes)
    const columns = this.parent.exportsAll
      ? Object.keys(records[0]!)
      : [...new Set(statistics.map(({ field }) => field))]
    CSVUtils.exportCSV(this.parent.exportName(this.tab), records, columns)
  }
}
