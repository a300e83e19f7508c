import type Graphic from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import { getFilterKey } from 'corvane/layers/features/shownFeatures'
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
const updateDelay = 500

/** The panel of a tab, with the results of one analysis. */
export default abstract class InfoTab extends Control {
  /** The tab's graphics. They are on the map while the tab is visible. */
  readonly markers = new GraphicsLayer({ visible: false })
  #layerHandle: Handle | null = null
  /** Titles of layers on the map that can't be queried. */
  #unavailableTitles: string[] = []

  constructor(
    protected tab: Tab,
    protected parent: IncidentWidget,
  ) {
    super({ baseClass: `${parent.variant.classPrefix}_tabPanel` })
    // So that keyboard users can scroll long content.
    this.domNode.tabIndex = 0
    const { map } = parent
    map.addLayer(this.markers)
    this.own({ remove: () => map.removeLayer(this.markers) })
    this.own({ remove: () => this.#layerHandle?.remove() })
    this.clear()
  }

  /**
   * Shows the results for an incident. Only the last call counts, and `clear` cancels it. Without a buffer, there may
   * be no area to search.
   */
  abstract updateForIncident(incident: Graphic, buffer: Graphic | null): void

  clear(): void {
    this.stopLoading()
    this.markers.clear()
    this.showMessages(this.parent.nls.defaultTabMsg)
  }

  /** Asks for a buffer, because there is no area around the incident to search. */
  protected askForBuffer(): void {
    const { defaultTabMsg, noBuffer } = this.parent.nls
    this.clear()
    this.showMessages(defaultTabMsg, noBuffer)
  }

  protected showMessages(...texts: string[]): void {
    this.domNode.replaceChildren(...texts.map((textContent) => make('p', 'note', { textContent })))
  }

  /** Creates an element. Its class is `name` with the widget's own prefix. */
  protected makeElement<K extends keyof HTMLElementTagNameMap>(
    tag: K,
    name: string,
    properties?: Partial<HTMLElementTagNameMap[K]>,
  ): HTMLElementTagNameMap[K] {
    return make(tag, `${this.parent.variant.classPrefix}${name}`, properties)
  }

  /** Creates a button for downloading the features that were found. */
  protected createDownloadButton({ length }: unknown[], download: () => void): HTMLButtonElement {
    const { downloadCSV: textContent } = this.parent.nls
    const button = make('button', 'btnExport download', { type: 'button', textContent, disabled: !length })
    button.addEventListener('click', download)
    return button
  }

  /** Names the tab's layers that are missing in the results. Empty if there are none. */
  protected get failure(): string {
    const titles = [...(this.tab.missing ?? []), ...this.#unavailableTitles].join(', ')
    return titles && this.parent.nls.missingLayer.replace('${layer}', () => titles)
  }

  /** Warns that the results are for another layer with the same name, because wrong figures look like any others. */
  private get nameWarning(): string {
    const { isReplaced, layers: titles } = this.tab
    return isReplaced ? substitute({ titles }, kestoNls.layerChooserFromMap.namesake) : ''
  }

  /** What to show next to the results. */
  protected get warning(): string {
    return [this.failure, this.nameWarning].filter(Boolean).join(' ')
  }

  protected markUnavailable({ info }: Pick<Source, 'info'>, error: unknown): void {
    console.error(error)
    this.#unavailableTitles.push(info.title ?? '')
  }

  /**
   * The tab's layers, once the map has them. Fails if one is missing, unless `allowsMissing` is set and others exist.
   */
  protected async openSources(allowsMissing = false): Promise<Source[]> {
    const layers = await this.parent.layersOf(this.tab)
    this.#unavailableTitles = []
    const open = (info: LayerInfo) =>
      Source.open(info).catch((error) => this.markUnavailable({ info }, error))
    const opened = await Promise.all(layers.map(open))
    const sources = opened.filter((source) => !!source)
    const isIncomplete = !!this.failure && !allowsMissing
    // Layers that consist only of images may have something nearby, but it can't be part of the results.
    const imageLayers = layers.filter((_, index) => opened[index] === null)
    this.#unavailableTitles.push(...imageLayers.map(({ title = '' }) => title))
    if (isIncomplete || (this.failure && !sources.length)) throw new Error(this.failure)
    if (!this.destroyed) this.#watchLayers(sources)
    return sources
  }

  /** Updates the tab when filters, times, or features change, so that it matches the map. */
  #watchLayers(sources: Source[]): void {
    const { parent, tab } = this
    const getConditions = () => sources.map(({ layer }) => getFilterKey(layer)).join()
    const condition = getConditions()
    let timer = 0
    const update = () => {
      clearTimeout(timer)
      timer = window.setTimeout(() => parent.updateTab(tab), updateDelay)
    }
    const updateIfChanged = () => getConditions() !== condition && update()
    // Some layers are refreshed every few seconds. Don't disturb the user, but update the tab when it is next opened.
    const markOutdated = () => {
      tab.updateFlag = true
    }
    this.#layerHandle?.remove()
    this.#layerHandle = handles(
      parent.map.on('time-extent-change', updateIfChanged),
      ...sources.flatMap(({ layer }) => [
        layer.on('definition-change', updateIfChanged),
        layer.on('edits-complete', update),
        layer.on('refresh', markOutdated),
      ]),
      { remove: () => clearTimeout(timer) },
    )
  }
}
