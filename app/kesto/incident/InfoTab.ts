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

/** A configured tab, with its current state. */
export interface Tab extends TabConfig {
  /** Undefined until the map's layers are known. */
  tabLayers?: LayerInfo[]
  /** The titles of configured layers that the map doesn't have. */
  missing?: string[]
  /** Whether the tab uses another layer that has the same title as the configured one. */
  isReplaced?: boolean
  /** Whether the incident has changed since the tab was filled. */
  updateFlag: boolean
  info?: InfoTab
}

/** Milliseconds to wait for further changes of the layers before querying them again. */
const rest = 500

/** The panel of a tab, with the results of one analysis. */
export default abstract class InfoTab extends Control {
  /** The tab's graphics. They are on the map while the tab is visible. */
  readonly marks = new GraphicsLayer({ visible: false })
  #following: Handle | null = null
  /** Titles of layers on the map that can't be queried. */
  #silent: string[] = []

  constructor(
    protected tab: Tab,
    protected parent: IncidentWidget,
  ) {
    super({ baseClass: `${parent.twin.classes}_tabPanel` })
    // So that keyboard users can scroll long content.
    this.domNode.tabIndex = 0
    const { map } = parent
    map.addLayer(this.marks)
    this.own({ remove: () => map.removeLayer(this.marks) })
    this.own({ remove: () => this.#following?.remove() })
    this.clear()
  }

  /**
   * Shows the results for an incident. Only the last call counts, and `clear` cancels it. Without a buffer, there may
   * be no area to search.
   */
  abstract updateForIncident(incident: Graphic, buffer: Graphic | null): void

  clear(): void {
    this.stopLoading()
    this.marks.clear()
    this.say(this.parent.nls.defaultTabMsg)
  }

  /** Asks for a buffer, because there is no area around the incident to search. */
  protected askForBuffer(): void {
    const { defaultTabMsg, noBuffer } = this.parent.nls
    this.clear()
    this.say(defaultTabMsg, noBuffer)
  }

  protected say(...texts: string[]): void {
    this.domNode.replaceChildren(...texts.map((textContent) => make('p', 'note', { textContent })))
  }

  /** Creates an element. Its class is `name` with the widget's own prefix. */
  protected part<K extends keyof HTMLElementTagNameMap>(
    tag: K,
    name: string,
    properties?: Partial<HTMLElementTagNameMap[K]>,
  ): HTMLElementTagNameMap[K] {
    return make(tag, `${this.parent.twin.classes}${name}`, properties)
  }

  /** Creates a button for downloading the features that were found. */
  protected downloadButton({ length }: unknown[], download: () => void): HTMLButtonElement {
    const { downloadCSV: textContent } = this.parent.nls
    const button = make('button', 'btnExport download', { type: 'button', textContent, disabled: !length })
    button.addEventListener('click', download)
    return button
  }

  /** Names the tab's layers that are missing in the results. Empty if there are none. */
  protected get failure(): string {
    const titles = [...(this.tab.missing ?? []), ...this.#silent].join(', ')
    return titles && this.parent.nls.missingLayer.replace('${layer}', () => titles)
  }

  /** Warns that the results are for another layer with the same name, because wrong figures look like any others. */
  private get doubt(): string {
    const { isReplaced, layers: titles } = this.tab
    return isReplaced ? substitute({ titles }, kestoNls.layerChooserFromMap.namesake) : ''
  }

  /** What to show next to the results. */
  protected get remark(): string {
    return [this.failure, this.doubt].filter(Boolean).join(' ')
  }

  protected miss({ info }: Pick<Source, 'info'>, error: unknown): void {
    console.error(error)
    this.#silent.push(info.title ?? '')
  }

  /** The tab's layers, once the map has them. Fails if one is missing, unless `isPartOfUse` is set and others exist. */
  protected async openSources(isPartOfUse = false): Promise<Source[]> {
    const layers = await this.parent.layersOf(this.tab)
    this.#silent = []
    const open = (info: LayerInfo) => Source.open(info).catch((error) => this.miss({ info }, error))
    const opened = await Promise.all(layers.map(open))
    const sources = opened.filter((source) => !!source)
    const isUnfit = !!this.failure && !isPartOfUse
    // Layers that consist only of images may have something nearby, but it can't be part of the results.
    const pictures = layers.filter((_, index) => opened[index] === null)
    this.#silent.push(...pictures.map(({ title = '' }) => title))
    if (isUnfit || (this.failure && !sources.length)) throw new Error(this.failure)
    if (!this.destroyed) this.#follow(sources)
    return sources
  }

  /** Updates the tab when filters, times, or features change, so that it matches the map. */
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
    // Some layers are refreshed every few seconds. Don't disturb the user, but update the tab when it is next opened.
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
