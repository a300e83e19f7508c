import type Graphic from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import { conditionOf } from 'corvane/layers/features/shownFeatures'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import type LayerInfo from '../LayerInfos/LayerInfo'
import type { TabConfig } from './IncidentConfig'
import type IncidentWidget from './IncidentWidget'
import Source from './Source'

/** A configured tab while the widget lives. */
export interface Tab extends TabConfig {
  /** None until the map's layers are known. */
  tabLayers?: LayerInfo[]
  /** The titles of others that it is configured for. */
  missing?: string[]
  /** Whether a namesake has taken the place of what it was set up for. */
  isReplaced?: boolean
  /** Whether the incident has changed since the tab was filled. */
  updateFlag: boolean
  info?: InfoTab
}

/** Milliseconds that the map has to show something else of the layers before they are asked again. */
const rest = 500

/** The panel of a tab: what one analysis tells of the incident. */
export default abstract class InfoTab extends Control {
  /** What it draws; on the map as long as the tab is looked at. */
  readonly marks = new GraphicsLayer({ visible: false })
  #following: Handle | null = null
  /** Titles of layers that the map has and that don't answer. */
  #silent: string[] = []

  constructor(
    protected tab: Tab,
    protected parent: IncidentWidget,
  ) {
    super({ baseClass: `${parent.twin.classes}_tabPanel` })
    // What is too long for it is scrolled to by keys.
    this.domNode.tabIndex = 0
    const { map } = parent
    map.addLayer(this.marks)
    this.own({ remove: () => map.removeLayer(this.marks) })
    this.own({ remove: () => this.#following?.remove() })
    this.clear()
  }

  /** Only the last call counts, and none after `clear`. Without a buffer there may be nothing to look in. */
  abstract updateForIncident(incident: Graphic, buffer: Graphic | null): void

  clear(): void {
    this.stopLoading()
    this.marks.clear()
    this.say(this.parent.nls.defaultTabMsg)
  }

  /** There is an incident, but no ground around it to look at. */
  protected askForBuffer(): void {
    const { defaultTabMsg, noBuffer } = this.parent.nls
    this.clear()
    this.say(defaultTabMsg, noBuffer)
  }

  protected say(...texts: string[]): void {
    this.domNode.replaceChildren(...texts.map((textContent) => make('p', 'note', { textContent })))
  }

  /** An element of a class that both widgets have under their own name. */
  protected part<K extends keyof HTMLElementTagNameMap>(
    tag: K,
    name: string,
    properties?: Partial<HTMLElementTagNameMap[K]>,
  ): HTMLElementTagNameMap[K] {
    return make(tag, `${this.parent.twin.classes}${name}`, properties)
  }

  /** Offers the features that were found as a file. */
  protected downloadButton({ length }: unknown[], download: () => void): HTMLButtonElement {
    const { downloadCSV: textContent } = this.parent.nls
    const button = make('button', 'btnExport download', { type: 'button', textContent, disabled: !length })
    button.addEventListener('click', download)
    return button
  }

  /** Which of the tab's layers it can't tell of; empty where it can of all. */
  protected get failure(): string {
    const titles = [...(this.tab.missing ?? []), ...this.#silent].join(', ')
    return titles && this.parent.nls.missingLayer.replace('${layer}', () => titles)
  }

  /** Says that what is told is of a namesake: a figure of the wrong layer looks like any other. */
  private get doubt(): string {
    const { isReplaced, layers: titles } = this.tab
    return isReplaced ? substitute({ titles }, kestoNls.layerChooserFromMap.namesake) : ''
  }

  /** What is said beside a result. */
  protected get remark(): string {
    return [this.failure, this.doubt].filter(Boolean).join(' ')
  }

  protected miss({ info }: Pick<Source, 'info'>, error: unknown): void {
    console.error(error)
    this.#silent.push(info.title ?? '')
  }

  /** The tab's layers, once the map has them: all, or those that are there if that is of use. */
  protected async openSources(isPartOfUse = false): Promise<Source[]> {
    const layers = await this.parent.layersOf(this.tab)
    this.#silent = []
    const open = (info: LayerInfo) => Source.open(info).catch((error) => this.miss({ info }, error))
    const opened = await Promise.all(layers.map(open))
    const sources = opened.filter((source) => !!source)
    const isUnfit = !!this.failure && !isPartOfUse
    // What only a picture shows may well be near, but has no part in a sum.
    const pictures = layers.filter((_, index) => opened[index] === null)
    this.#silent.push(...pictures.map(({ title = '' }) => title))
    if (isUnfit || (this.failure && !sources.length)) throw new Error(this.failure)
    if (!this.destroyed) this.#follow(sources)
    return sources
  }

  /** What is told is what the map shows, also after somebody has changed that. */
  #follow(sources: Source[]): void {
    const { parent, tab } = this
    const read = () => sources.map(({ layer }) => conditionOf(layer)).join()
    const condition = read()
    let timer = 0
    const renew = () => {
      clearTimeout(timer)
      timer = window.setTimeout(() => parent.renew(tab), rest)
    }
    const compare = () => read() !== condition && renew()
    // Some layers are read again every few seconds: whoever reads isn't disturbed by that.
    const age = () => {
      tab.updateFlag = true
    }
    this.#following?.remove()
    this.#following = handles(
      parent.map.on('time-extent-change', compare),
      ...sources.flatMap(({ layer }) => [
        layer.on('definition-change', compare),
        layer.on('edits-complete', renew),
        layer.on('refresh', age),
      ]),
      { remove: () => clearTimeout(timer) },
    )
  }
}
