import Search, { type SearchSource } from 'corvane/controls/Search'
import type Graphic from 'corvane/graphic'
import whenLoaded from 'corvane/layers/whenLoaded'
import PopupBase from 'corvane/PopupBase'
import type { Position } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import overlays from 'kesto/overlays'
import showFailure from 'kesto/utils/showFailure'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import { escapeHTML } from 'toolkit/template'
import withTimeout from 'toolkit/withTimeout'
import getMenuPlacement from './getMenuPlacement'
import type texts from './nls/strings.json'
import ResultsMenu from './ResultsMenu'
import type { ConfiguredSource, SearchConfig } from './SearchConfig'
import toSearchSource from './toSearchSource'
import utils, { sourceTimeout } from './utils'

interface LoadedSources {
  config: SearchConfig
  sources: SearchSource[]
  /** The names of sources that haven't responded yet. */
  unresponsive: string[]
}

/** In pixels. */
const defaultWidth = 320

/** A search box for places, addresses, and records of layers. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-search'

  declare config: SearchConfig
  override listenWidgetIds = ['framework']
  /** The widget doesn't have to move to the top, because its menus are above the map's pop-up anyway. */
  override moveTopOnActive = false
  searchControl: Search | null = null
  results = this.own(new ResultsMenu(this.nls, this.attached('searchResultsNode')))
  /** The last search that the page's URL requested. */
  #lastRequest: unknown
  #popupWatch: Handle | null = null
  /** The names of sources that the notice lists as not responding. */
  #unresponsive: string[] = []

  override postCreate(): void {
    super.postCreate()
    this.domNode.classList.toggle('default-width-for-openAtStart', !this.isAlwaysOnMap)
    this.results.on('select', (result) => this.searchControl?.select(result))
    this.results.on('retry', () => void this.searchControl?.search())
    this.results.on('escape', () => this.searchControl?.inputNode.focus())
    this.listen(this.domNode, 'focusin', () => this.resize())
    // Escape closes the search box's own menus before the results.
    this.listen(this.attached('searchNode'), 'keydown', (event) => {
      if (event.key !== 'Escape' || !this.results.isOpen) return
      event.stopPropagation()
      this.results.collapse()
    })
    this.own({ remove: () => this.#popupWatch?.remove() })
    this.own(overlays.registerWideTool(this.attached('searchNode')))
  }

  /** Whether the widget is always on the map, and not only while a button keeps it open. */
  private get isAlwaysOnMap(): boolean {
    return !!this.isOnScreen && !this.closeable
  }

  /** Uses a default width on the map if the position doesn't specify one. */
  override setPosition(position: Position, container?: HTMLElement | string): void {
    const { left, right, width } = position
    const hasWidth = width || (left !== undefined && right !== undefined) || !this.isAlwaysOnMap
    super.setPosition(hasWidth ? position : { ...position, width: defaultWidth }, container)
    this.position = position
  }

  override startup(): void {
    super.startup()
    this.loadSources()
  }

  override onReceiveData(name: string, widgetId: string, data: unknown): void {
    const { searchString } = (data ?? {}) as { searchString?: string }
    const { searchControl: control } = this
    // If another widget fetches this data, all widgets receive it again.
    if (
      name !== 'framework' ||
      widgetId !== 'framework' ||
      !searchString ||
      !control ||
      data === this.#lastRequest
    )
      return
    this.#lastRequest = data
    control.value = searchString
    void control.search()
  }

  /** Cancels a search in progress, because its result would still move the map. */
  override onClose(): void {
    const { searchControl: control } = this
    if (control?.isLoading) control.clear()
  }

  /** Opens the menus upward if there isn't enough room below. */
  override resize(): void {
    const { domNode } = this
    // Panels beside the map would cover menus that stick out of it.
    const area = domNode.closest(`#${kestoConfig.mapId}`) ?? document.getElementById(kestoConfig.layoutId)
    if (!area) return
    const { isAbove, height } = getMenuPlacement(
      domNode.getBoundingClientRect(),
      area.getBoundingClientRect(),
    )
    domNode.classList.toggle('opens-above', isAbove)
    domNode.style.setProperty('--max-menu-height', `${height}px`)
  }

  override destroy(): void {
    this.searchControl?.clear()
    super.destroy()
  }

  private loadSources(): void {
    this.showUnresponsive()
    void this.load(
      () => this.findSources(),
      (found) => this.createControl(found),
      this.attached('searchNode'),
    )
  }

  private async findSources(): Promise<LoadedSources> {
    const { map, appConfig, nls } = this
    const unresponsive: string[] = []
    const layerInfosObj = await LayerInfos.getInstance(map, map.itemInfo)
    const onPortalFailure = () => unresponsive.push(nls.portal)
    const config = await utils.getConfigInfo(this.config, { map, layerInfosObj, appConfig, onPortalFailure })
    const convert = async (configured: ConfiguredSource) => {
      const source = toSearchSource(configured, layerInfosObj)
      const layer = source?.featureLayer
      if (!layer) return source
      try {
        await withTimeout(sourceTimeout, whenLoaded(layer))
      } catch (error) {
        console.error(error)
        const name = stripHTML(configured.name) || configured.url
        unresponsive.push(name)
        if (layer.loadError) return null
        // A layer that is only slow is searched as soon as it has loaded.
        layer.once('load', () => {
          unresponsive.splice(unresponsive.indexOf(name), 1)
          if (unresponsive === this.#unresponsive) this.showUnresponsive(unresponsive)
        })
      }
      return source
    }
    const sources = (await Promise.all((config.sources ?? []).map(convert))).filter(
      (source) => source !== null,
    )
    if (!sources.length)
      throw new Error(unresponsive.length ? this.createNotice(unresponsive) : nls.noSources)
    return { config, sources, unresponsive }
  }

  private showUnresponsive(unresponsive: string[] = []): void {
    this.#unresponsive = unresponsive
    showFailure(this.attached('noticeNode'), unresponsive.length ? this.createNotice(unresponsive) : '', () =>
      this.loadSources(),
    )
  }

  private createNotice(unresponsive: string[]): string {
    return this.nls.noAnswer.replace('${names}', () => unresponsive.join(', '))
  }

  private createControl({ config, sources, unresponsive }: LoadedSources): void {
    const { map } = this
    const showInfoWindowOnSelect = !!(config.showInfoWindowOnSelect ?? true)
    this.results.clear()
    this.searchControl?.destroy()
    const control = this.own(
      new Search({
        map,
        sources,
        theme: 'orluneSearch',
        activeSourceIndex: sources.length === 1 ? 0 : 'all',
        allPlaceholder: stripHTML(config.allPlaceholder),
        enableHighlight: showInfoWindowOnSelect,
        showInfoWindowOnSelect,
      }),
    )
    // On phones, the pop-up shows only its title at first.
    control.infoTemplate?.setTitle(() =>
      appInfo.isRunInMobile ? escapeHTML(control.selectedResult?.name) : this.nls.searchResult,
    )
    this.searchControl = control
    control.placeAt(this.attached('searchNode')).startup()
    control.on('search-results', (response) => this.results.showResults(response, control.sources))
    control.on('clear-search', () => this.results.clear())
    control.on('select-result', ({ result, sourceIndex }) => {
      this.results.highlight(result, sourceIndex)
      this.watchPopup(control)
    })
    control.watch('activeSourceIndex', () => control.value && void control.search())
    // The results no longer match the text.
    this.listen(control.inputNode, 'input', () => {
      this.results.clear()
      this.showUnresponsive()
    })
    this.showUnresponsive(unresponsive)
    this.resize()
    this.fetchData('framework')
  }

  /** Removes the highlight of the selected result when its pop-up closes or shows something else. */
  private watchPopup(control: Search): void {
    const { infoWindow } = this.map
    this.#popupWatch?.remove()
    if (!(infoWindow instanceof PopupBase)) return
    let feature: Graphic | null | undefined
    const update = () => {
      const selected = infoWindow.isShowing ? infoWindow.getSelectedFeature() : undefined
      if (selected && selected === control.highlightGraphic) {
        feature = selected
        // The pop-up is positioned only after this event.
        requestAnimationFrame(() => this.makeRoomFor(infoWindow))
      } else if (feature && feature === control.highlightGraphic) {
        feature = null
        control.clearGraphics()
        this.results.highlight(null)
      }
    }
    this.#popupWatch = handles(
      ...(['show', 'hide', 'selection-change'] as const).map((type) => infoWindow.on(type, update)),
    )
  }

  /** Collapses the results if they would cover the pop-up. */
  private makeRoomFor({ domNode }: PopupBase): void {
    const a = this.results.domNode.getBoundingClientRect()
    // The pop-up's own element is only a point, so measure the one inside it.
    const b = domNode.firstElementChild!.getBoundingClientRect()
    // Leave room for the location that the pop-up points to.
    const isNear = a.left < b.right && b.left < a.right && a.top < b.bottom + 40 && b.top - 40 < a.bottom
    // Don't collapse the results while the user goes through them with the keyboard.
    if (isNear && !this.results.domNode.querySelector(':focus-visible')) this.results.collapse()
  }
}
