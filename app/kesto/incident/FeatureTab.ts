import type Geometry from 'corvane/geometry/Geometry'
import Graphic from 'corvane/graphic'
import type { ValueFormat } from 'corvane/layers/fieldText'
import fieldText from 'corvane/layers/fieldText'
import Font from 'corvane/symbols/Font'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import TextSymbol from 'corvane/symbols/TextSymbol'
import make from 'toolkit/make'
import showFailure from '../utils/showFailure'
import showIncompleteNote from '../utils/showIncompleteNote'
import textColorOn from '../utils/textColorOn'
import { centerOf } from './buffers'
import getSelectedItems from './getSelectedItems'
import InfoTab from './InfoTab'
import type Source from './Source'
import Strip from './Strip'

export interface FoundFeature {
  feature: Graphic
  source: Source
  /** In the widget's unit. */
  distance: number
}

/** In pixels. A column has room for three lines of values. */
const columnWidth = 220
const maxValues = 3

/** Shows features side by side, with their distances and their numbers on the map. */
export default abstract class FeatureTab extends InfoTab {
  private strip: Strip | null = null

  override clear(): void {
    this.strip?.destroy()
    super.clear()
  }

  override destroy(): void {
    this.strip?.destroy()
    super.destroy()
  }

  /** The columns before the features. */
  protected createLeadingColumns(_found: FoundFeature[]): HTMLElement[] {
    return []
  }

  /** Replaces the tab's content with the features found in its layers. Layers that fail don't affect the others. */
  protected search(
    find: (source: Source, signal: AbortSignal) => Promise<FoundFeature[]>,
    sort = (found: FoundFeature[]) => found,
  ): void {
    this.clear()
    this.domNode.replaceChildren()
    const request = async (signal: AbortSignal) => {
      const sources = await this.openSources(true)
      signal.throwIfAborted()
      const results = await Promise.allSettled(sources.map((source) => find(source, signal)))
      signal.throwIfAborted()
      const failed = results.filter((result) => result.status === 'rejected')
      if (failed.length && failed.length === results.length) throw failed[0]!.reason
      const found = results.flatMap((result, index) => {
        if (result.status === 'fulfilled') return result.value
        this.markUnavailable(sources[index]!, result.reason)
        return []
      })
      return { found: sort(found), isComplete: sources.every((source) => source.isComplete) }
    }
    void this.load(request, ({ found, isComplete }) => this.show(found, isComplete), this.domNode)
  }

  protected fieldsOf(source: Source): string[] {
    const selected = getSelectedItems(this.tab, source.layer).filter(({ type }) => type === 'out')
    return source.fieldsToShow(selected.map(({ expression }) => expression))
  }

  private show(found: FoundFeature[], isComplete: boolean): void {
    const isEmpty = !found.length
    const note = this.makeElement('div', 'col')
    const { warning } = this
    showFailure(note, warning, this.failure ? () => this.parent.updateTab(this.tab) : undefined)
    if (isEmpty) {
      this.showMessages(this.parent.nls.noFeaturesFound)
      this.domNode.append(note)
    }
    const leading =
      isEmpty && !this.parent.variant.canDownloadEmptyList ? [] : this.createLeadingColumns(found)
    if (warning && !isEmpty) leading.unshift(note)
    if (!isComplete) leading.unshift(showIncompleteNote(this.makeElement('div', 'col'), isComplete))
    const columnCount = leading.length + found.length
    if (!columnCount) return
    const strip = new Strip(columnCount, columnWidth, (index) => {
      const featureIndex = index - leading.length
      return leading[index] ?? this.createColumn(found[featureIndex]!, featureIndex + 1)
    })
    this.strip = strip
    strip.domNode.classList.add(`${this.parent.variant.classPrefix}_tabPanelContent`)
    strip.placeAt(this.domNode).startup()
    // Draw the nearest features last, so that they are on top.
    for (let index = found.length; index > 0; index--) this.drawMarker(found[index - 1]!, index)
  }

  private createColumn({ feature, source, distance }: FoundFeature, number: number): HTMLElement {
    const { nls, config, variant, incident } = this.parent
    const point = centerOf(feature.geometry as Geometry)
    const title = `${nls.showOnMap} ${number}`
    const badge = this.makeElement('button', 'colRecNum', {
      type: 'button',
      textContent: String(number),
      title,
    })
    badge.addEventListener('click', () => this.parent.zoomToLocation(point))
    const bar = this.makeElement('div', 'colRecBar')
    bar.append(badge)
    if (!variant.measuresPointsOnly || incident?.geometry?.type === 'point') {
      const text = this.makeElement('span', 'colDistance')
      const unit = make('bdi', '', { textContent: `${nls[config.distanceUnits]}:` })
      text.append(unit, ' ', make('b', '', { textContent: String(Math.round(distance * 100) / 100) }))
      bar.append(text)
    }
    if (config.enableRouting) {
      const directionsButton = this.makeElement('button', 'colDir', {
        type: 'button',
        title: nls.get_directions,
      })
      directionsButton.ariaLabel = `${nls.get_directions} ${number}`
      directionsButton.addEventListener('click', () => this.parent.routeToIncident(point))
      bar.append(directionsButton)
    }
    const values = this.makeElement('div', 'colInfo', { dir: 'auto' })
    for (const name of this.fieldsOf(source).slice(0, maxValues))
      values.append(make('div', '', { textContent: this.textOf(feature, name, source) }))
    const column = this.makeElement('div', 'colRec')
    column.append(bar, values)
    return column
  }

  private textOf({ attributes }: Graphic, name: string, { layer, popupInfo }: Source): string {
    const info = this.parent.variant.usesPopupDates
      ? popupInfo?.fieldInfos?.find(({ fieldName }) => fieldName === name)
      : null
    const format: ValueFormat = { digitSeparator: false }
    if (info?.format?.dateFormat) format.dateFormat = info.format.dateFormat
    return fieldText(attributes, name, layer, format)
  }

  private drawMarker({ feature }: FoundFeature, number: number): void {
    const { color } = this.parent.config
    const point = centerOf(feature.geometry as Geometry)
    const circle = new SimpleMarkerSymbol('circle', 24, new SimpleLineSymbol('solid', color, 1), color)
    const font = new Font('12px', undefined, undefined, 'bold', 'Arial')
    const text = new TextSymbol(String(number), font, textColorOn(color!)).setOffset(0, -4)
    for (const symbol of [circle, text]) this.markers.add(new Graphic(point, symbol, feature.attributes))
  }
}
