import type Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type LayerInfo from '../LayerInfos/LayerInfo'
import type { TabConfig } from './IncidentConfig'
import type IncidentWidget from './IncidentWidget'
import Source from './Source'

/** A configured tab while the widget lives. */
export interface Tab extends TabConfig {
  /** None until the map's layers are known. */
  tabLayers?: LayerInfo[]
  /** Whether the incident has changed since the tab was filled. */
  updateFlag: boolean
  info?: InfoTab
}

/** The panel of a tab: what one analysis tells of the incident. */
export default abstract class InfoTab extends Control {
  /** What it draws; on the map as long as the tab is looked at. */
  readonly marks = new GraphicsLayer({ visible: false })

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

  /** The tab's layers, once the map has them. */
  protected async openSources(): Promise<Source[]> {
    const layers = await this.parent.layersOf(this.tab)
    const { missingLayer } = this.parent.nls
    const sources = await Promise.all(layers.map((info) => Source.open(info, missingLayer)))
    return sources.filter((source) => source !== null)
  }
}
