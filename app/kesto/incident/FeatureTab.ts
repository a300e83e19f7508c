import type Geometry from 'corvane/geometry/Geometry'
import Graphic from 'corvane/graphic'
import type { ValueFormat } from 'corvane/layers/fieldText'
import fieldText from 'corvane/layers/fieldText'
import Font from 'corvane/symbols/Font'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import TextSymbol from 'corvane/symbols/TextSymbol'
import make from 'toolkit/make'
import noteIncomplete from '../utils/noteIncomplete'
import showFailure from '../utils/showFailure'
import textColorOn from '../utils/textColorOn'
import { middleOf } from './around'
import chosenItems from './chosenItems'
import InfoTab from './InfoTab'
import type Source from './Source'
import Strip from './Strip'

export interface Found {
  feature: Graphic
  source: Source
  /** In the widget's unit. */
  distance: number
}

/** In pixels. A column has room for three lines of values. */
const columnWidth = 220
const mostValues = 3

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
  protected leadingColumns(_found: Found[]): HTMLElement[] {
    return []
  }

  /** Replaces the tab's content with the features found in its layers. Layers that fail don't affect the others. */
  protected search(
    find: (source: Source, signal: AbortSignal) => Promise<Found[]>,
    arrange = (found: Found[]) => found,
  ): void {
    this.clear()
    this.domNode.replaceChildren()
    const ask = async (signal: AbortSignal) => {
      const sources = await this.openSources(true)
      signal.throwIfAborted()
      const answers = await Promise.allSettled(sources.map((source) => find(source, signal)))
      signal.throwIfAborted()
      const failed = answers.filter((answer) => answer.status === 'rejected')
      if (failed.length && failed.length === answers.length) throw failed[0]!.reason
      const found = answers.flatMap((answer, index) => {
        if (answer.status === 'fulfilled') return answer.value
        this.miss(sources[index]!, answer.reason)
        return []
      })
      return { found: arrange(found), isWhole: sources.every((source) => source.isWhole) }
    }
    void this.load(ask, ({ found, isWhole }) => this.show(found, isWhole), this.domNode)
  }

  protected fieldsOf(source: Source): string[] {
    const chosen = chosenItems(this.tab, source.layer).filter(({ type }) => type === 'out')
    return source.fieldsToShow(chosen.map(({ expression }) => expression))
  }

  private show(found: Found[], isWhole: boolean): void {
    const isEmpty = !found.length
    const note = this.part('div', 'col')
    const { remark } = this
    showFailure(note, remark, this.failure ? () => this.parent.renew(this.tab) : undefined)
    if (isEmpty) {
      this.say(this.parent.nls.noFeaturesFound)
      this.domNode.append(note)
    }
    const before = isEmpty && !this.parent.twin.offersEmptyList ? [] : this.leadingColumns(found)
    if (remark && !isEmpty) before.unshift(note)
    if (!isWhole) before.unshift(noteIncomplete(this.part('div', 'col'), isWhole))
    const columns = before.length + found.length
    if (!columns) return
    const strip = new Strip(columns, columnWidth, (index) => {
      const place = index - before.length
      return before[index] ?? this.column(found[place]!, place + 1)
    })
    this.strip = strip
    strip.domNode.classList.add(`${this.parent.twin.classes}_tabPanelContent`)
    strip.placeAt(this.domNode).startup()
    // Draw the nearest features last, so that they are on top.
    for (let index = found.length; index > 0; index--) this.drawMark(found[index - 1]!, index)
  }

  private column({ feature, source, distance }: Found, number: number): HTMLElement {
    const { nls, config, twin, incident } = this.parent
    const point = middleOf(feature.geometry as Geometry)
    const title = `${nls.showOnMap} ${number}`
    const badge = this.part('button', 'colRecNum', { type: 'button', textContent: String(number), title })
    badge.addEventListener('click', () => this.parent.zoomToLocation(point))
    const bar = this.part('div', 'colRecBar')
    bar.append(badge)
    if (!twin.measuresPointsOnly || incident?.geometry?.type === 'point') {
      const text = this.part('span', 'colDistance')
      const unit = make('bdi', '', { textContent: `${nls[config.distanceUnits]}:` })
      text.append(unit, ' ', make('b', '', { textContent: String(Math.round(distance * 100) / 100) }))
      bar.append(text)
    }
    if (config.enableRouting) {
      const way = this.part('button', 'colDir', { type: 'button', title: nls.get_directions })
      way.ariaLabel = `${nls.get_directions} ${number}`
      way.addEventListener('click', () => this.parent.routeToIncident(point))
      bar.append(way)
    }
    const values = this.part('div', 'colInfo', { dir: 'auto' })
    for (const name of this.fieldsOf(source).slice(0, mostValues))
      values.append(make('div', '', { textContent: this.textOf(feature, name, source) }))
    const column = this.part('div', 'colRec')
    column.append(bar, values)
    return column
  }

  private textOf({ attributes }: Graphic, name: string, { layer, popupInfo }: Source): string {
    const info = this.parent.twin.datesOfPopup
      ? popupInfo?.fieldInfos?.find(({ fieldName }) => fieldName === name)
      : null
    const format: ValueFormat = { digitSeparator: false }
    if (info?.format?.dateFormat) format.dateFormat = info.format.dateFormat
    return fieldText(attributes, name, layer, format)
  }

  private drawMark({ feature }: Found, number: number): void {
    const { color } = this.parent.config
    const point = middleOf(feature.geometry as Geometry)
    const circle = new SimpleMarkerSymbol('circle', 24, new SimpleLineSymbol('solid', color, 1), color)
    const font = new Font('12px', undefined, undefined, 'bold', 'Arial')
    const text = new TextSymbol(String(number), font, textColorOn(color!)).setOffset(0, -4)
    for (const symbol of [circle, text]) this.marks.add(new Graphic(point, symbol, feature.attributes))
  }
}
