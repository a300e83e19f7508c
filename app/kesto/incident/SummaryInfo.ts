import createRecordTemplate from 'corvane/controls/search/createRecordTemplate'
import type Polygon from 'corvane/geometry/Polygon'
import Graphic from 'corvane/graphic'
import { numberFormat } from 'toolkit/formats'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import CSVUtils from '../CSVUtils'
import showFailure from '../utils/showFailure'
import showIncompleteNote from '../utils/showIncompleteNote'
import type { Measure } from './IncidentConfig'
import InfoTab from './InfoTab'
import type Source from './Source'
import Totals, { squareUnits, statisticsOf } from './statistics'

/** Summarizes the features in the buffer, and updates the totals while they load. */
export default class SummaryInfo extends InfoTab {
  private totals: Totals | null = null
  private valueNodes: HTMLElement[] = []
  /** Whether none of the layers has the field of a value anymore. */
  private isMissing: boolean[] = []
  /** The first column. It shows the progress at first, and then the download button. */
  private firstColumn = this.makeElement('div', 'col')

  override clear(): void {
    this.stopLoading(this.firstColumn)
    super.clear()
  }

  updateForIncident(_incident: Graphic, buffer: Graphic | null): void {
    if (!buffer) {
      this.askForBuffer()
      return
    }
    this.clear()
    const area = buffer.geometry as Polygon
    const { firstColumn } = this
    firstColumn.replaceChildren()
    const content = this.makeElement('div', '_tabPanelContent')
    content.append(firstColumn)
    this.domNode.replaceChildren(content)
    const request = async (signal: AbortSignal) => {
      const sources = await this.openSources()
      signal.throwIfAborted()
      if (!sources.length) return null
      const totals = this.startTotals(sources, area)
      const sourcesByFeature = new Map<Graphic, Source>()
      const note = this.makeElement('div', 'colSmall', { hidden: !this.warning })
      showFailure(note.appendChild(make('div')), this.warning)
      content.replaceChildren(firstColumn, note, ...this.valueNodes.map((node) => node.parentElement!))
      try {
        for (const source of sources)
          for await (const features of source.read(area, this.createQuery(source), signal)) {
            for (const feature of features) sourcesByFeature.set(feature, source)
            totals.add(features)
            this.showTotals()
          }
      } catch (error) {
        // Remove partial totals, because they would look complete. If another update has canceled this one, the tab
        // already shows the new one.
        if (!signal.aborted) content.replaceChildren(firstColumn)
        throw error
      }
      signal.throwIfAborted()
      totals.sortFeatures()
      this.showTotals()
      if (this.parent.config.summaryDisplayEnabled) this.draw(totals, sourcesByFeature)
      return { totals, isComplete: sources.every((source) => source.isComplete) }
    }
    const show = (result: { totals: Totals; isComplete: boolean } | null) => {
      if (!result) {
        this.showMessages(this.parent.nls.noFeaturesFound)
        return
      }
      firstColumn.append(this.createDownloadButton(result.totals.features, () => this._exportToCSV()))
      firstColumn.append(showIncompleteNote(make('p'), result.isComplete))
      content.classList.remove('partial')
    }
    content.classList.add('partial')
    void this.load(request, show, firstColumn)
  }

  /** Draws the features as in their own layer, with its pop-up. */
  private draw({ features }: Totals, sourcesByFeature: Map<Graphic, Source>): void {
    const sources = new Set(sourcesByFeature.values())
    const [first] = sources
    this.markers.setRenderer(first?.layer.renderer ?? null)
    const templates = new Map(
      [...sources].map(({ info, layer }) => {
        const template = info.getInfoTemplate()
        return [layer, template && createRecordTemplate(layer, template)]
      }),
    )
    for (const feature of features) {
      const { layer } = sourcesByFeature.get(feature)!
      const symbol = layer === first!.layer ? null : layer._getSymbol(feature)
      this.markers.add(new Graphic(feature.geometry, symbol, feature.attributes, templates.get(layer)))
    }
  }

  private startTotals(sources: Source[], area: Polygon): Totals {
    const { distanceUnits, distanceSettings } = this.parent.config
    const units = { length: distanceSettings[distanceUnits], area: squareUnits[distanceUnits] }
    const totals = new Totals(statisticsOf(this.tab, sources, this.parent.nls.count), area, units)
    this.totals = totals
    this.isMissing = totals.statistics.map(
      ({ type, field }) =>
        !/count|area|length/.test(type) && !sources.some((source) => source.existingFields([field]).length),
    )
    const unit = this.parent.nls[distanceUnits]
    const unitSuffixes: Partial<Record<Measure, string>> = { length: ` (${unit})`, area: ` (${unit}²)` }
    const { sum, avg, min, max } = this.parent.nls
    const measureLabels: Partial<Record<Measure, string>> = { sum, avg, min, max }
    this.valueNodes = totals.statistics.map(({ alias, type }, index) => {
      const column = this.makeElement('div', 'col', {
        id: `${this.parent.variant.idPrefix}Demographics_${index}`,
      })
      const label = showMarkup(make('div', 'label', { dir: 'auto' }), alias)
      label.prepend(measureLabels[type] ? `${measureLabels[type]} ` : '')
      label.append(unitSuffixes[type] ?? '')
      const valueNode = make('div', 'colSummary')
      column.append(label, valueNode)
      return valueNode
    })
    return totals
  }

  private createQuery(source: Source) {
    const { statistics } = this.totals!
    const needsGeometry = statistics.some(({ type }) => type === 'area' || type === 'length')
    const isDrawn = !!this.parent.config.summaryDisplayEnabled
    const names = [source.layer.objectIdField, ...statistics.map(({ field }) => field)]
    return {
      outFields: isDrawn || this.parent.exportsAllFields ? ['*'] : source.existingFields(names),
      returnGeometry: needsGeometry || isDrawn,
    }
  }

  private showTotals(): void {
    const { statistics } = this.totals!
    const { hasOnlyMeasureDecimals } = this.parent.variant
    const { format } = numberFormat({
      maximumFractionDigits: 3,
      // Densities are often smaller than 0.001.
      ...(!hasOnlyMeasureDecimals && { maximumSignificantDigits: 3, roundingPriority: 'morePrecision' }),
    })
    for (const [index, value] of this.totals!.values().entries()) {
      const isMeasure = /area|length/.test(statistics[index]!.type)
      const isExact = hasOnlyMeasureDecimals ? isMeasure : value < 100
      // Nine decimals are few enough to drop floating-point errors, such as in the sum of 0.1, 0.2, and -0.3.
      const text = format(isExact ? Number(value.toFixed(9)) : Math.round(value))
      this.valueNodes[index]!.textContent = this.isMissing[index] ? '–' : text
    }
  }

  _exportToCSV(): void {
    const { features, statistics } = this.totals!
    if (!features.length) return
    const records = features.map(({ attributes }) => attributes)
    const columns = this.parent.exportsAllFields
      ? Object.keys(records[0]!)
      : [...new Set(statistics.map(({ field }) => field))]
    CSVUtils.exportCSV(this.parent.exportName(this.tab), records, columns)
  }
}
