import Search, { type SearchSource } from 'corvane/controls/Search'
import type Graphic from 'corvane/graphic'
import whenLoaded from 'corvane/layers/whenLoaded'
import PopupBase from 'corvane/PopupBase'
import type { Position } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import room from 'kesto/room'
import showFailure from 'kesto/utils/showFailure'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import { escapeHTML } from 'toolkit/template'
import withTimeout from 'toolkit/withTimeout'
import type texts from './nls/strings.json'
import ResultsMenu from './ResultsMenu'
import roomAround from './roomAround'
import type { ConfiguredSource, SearchConfig } from './SearchConfig'
import toSearchSource from './toSearchSource'
import utils, { patience } from './utils'

interface Found {
  config: SearchConfig
  sources: SearchSource[]
  /** The names of sources that haven't responded yet. */
  silent: string[]
}

/** In pixels. */
const usualWidth = 320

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
  #asked: unknown
  #popupWatch: Handle | null = null
  /** The names of sources that the notice lists as not responding. */
  #silent: string[] = []

  override postCreate(): void {
    super.postCreate()
    this.domNode.classList.toggle('default-width-for-openAtStart', !this.standsOnMap)
    this.results.on('choose', (result) => this.searchControl?.select(result))
    this.results.on('again', () => void this.searchControl?.search())
    this.results.on('leave', () => this.searchControl?.inputNode.focus())
    this.listen(this.domNode, 'focusin', () => this.resize())
    // Escape closes the search box's own menus before the results.
    this.listen(this.attached('searchNode'), 'keydown', (event) => {
      if (event.key !== 'Escape' || !this.results.isOpen) return
      event.stopPropagation()
      this.results.fold()
    })
    this.own({ remove: () => this.#popupWatch?.remove() })
    this.own(room.standAcross(this.attached('searchNode')))
  }

  /** Whether the widget is always on the map, and not only while a button keeps it open. */
  private get standsOnMap(): boolean {
    return !!this.isOnScreen && !this.closeable
  }

  /** Uses a default width on the map if the position doesn't specify one. */
  override setPosition(position: Position, container?: HTMLElement | string): void {
    const { left, right, width } = position
    const isMeasured = width || (left !== undefined && right !== undefined) || !this.standsOnMap
    super.setPosition(isMeasured ? position : { ...position, width: usualWidth }, container)
    this.position = position
  }

  override startup(): void {
    super.startup()
    this.begin()
  }

  override onReceiveData(name: string, widgetId: string, data: unknown): void {
    const { searchString } = (data ?? {}) as { searchString?: string }
    const { searchControl: control } = this
    // If another widget fetches this data, all widgets receive it again.
    if (name !== 'framework' || widgetId !== 'framework' || !searchString || !control || data === this.#asked)
      return
    this.#asked = data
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
    const layout = document.getElementById(kestoConfig.layoutId)
    if (!layout) return
    const { isAbove, height } = roomAround(domNode.getBoundingClientRect(), layout.getBoundingClientRect())
    domNode.classList.toggle('opens-above', isAbove)
    domNode.style.setProperty('--room', `${height}px`)
  }

  override destroy(): void {
    this.searchControl?.clear()
    super.destroy()
  }

  private begin(): void {
    this.tellSilent()
    void this.load(
      () => this.find(),
      (found) => this.show(found),
      this.attached('searchNode'),
    )
  }

  private async find(): Promise<Found> {
    const { map, appConfig, nls } = this
    const silent: string[] = []
    const layerInfosObj = await LayerInfos.getInstance(map, map.itemInfo)
    const onPortalFailure = () => silent.push(nls.portal)
    const config = await utils.getConfigInfo(this.config, { map, layerInfosObj, appConfig, onPortalFailure })
    const convert = async (configured: ConfiguredSource) => {
      const source = toSearchSource(configured, layerInfosObj)
      const layer = source?.featureLayer
      if (!layer) return source
      try {
        await withTimeout(patience, whenLoaded(layer))
      } catch (error) {
        console.error(error)
        const name = stripHTML(configured.name) || configured.url
        silent.push(name)
        if (layer.loadError) return null
        // A layer that is only slow is searched as soon as it has loaded.
        layer.once('load', () => {
          silent.splice(silent.indexOf(name), 1)
          if (silent === this.#silent) this.tellSilent(silent)
        })
      }
      return source
    }
    const sources = (await Promise.all((config.sources ?? []).map(convert))).filter((one) => one !== null)
    if (!sources.length) throw new Error(silent.length ? this.describe(silent) : nls.noSources)
    return { config, sources, silent }
  }

  private tellSilent(silent: string[] = []): void {
    this.#silent = silent
    showFailure(this.attached('noticeNode'), silent.length ? this.describe(silent) : '', () => this.begin())
  }

  private describe(silent: string[]): string {
    return this.nls.noAnswer.replace('${names}', () => silent.join(', '))
  }

  private show({ config, sources, silent }: Found): void {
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
    control.on('search-results', (answer) => this.results.fill(answer, control.sources))
    control.on('clear-search', () => this.results.clear())
    control.on('select-result', ({ result, sourceIndex }) => {
      this.results.mark(result, sourceIndex)
      this.followPopup(control)
    })
    control.watch('activeSourceIndex', () => control.value && void control.search())
    // The results no longer match the text.
    this.listen(control.inputNode, 'input', () => {
      this.results.clear()
      this.tellSilent()
    })
    this.tellSilent(silent)
    this.resize()
    this.fetchData('framework')
  }

  /** Removes the highlight of the selected result when its pop-up closes or shows something else. */
  private followPopup(control: Search): void {
    const { infoWindow } = this.map
    this.#popupWatch?.remove()
    if (!(infoWindow instanceof PopupBase)) return
    let feature: Graphic | null | undefined
    const follow = () => {
      const shown = infoWindow.isShowing ? infoWindow.getSelectedFeature() : undefined
      if (shown && shown === control.highlightGraphic) {
        feature = shown
        // The pop-up is positioned only after this event.
        requestAnimationFrame(() => this.makeRoomFor(infoWindow))
      } else if (feature && feature === control.highlightGraphic) {
        feature = null
        control.clearGraphics()
        this.results.mark(null)
      }
    }
    this.#popupWatch = handles(
      ...(['show', 'hide', 'selection-change'] as const).map((type) => infoWindow.on(type, follow)),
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
    if (isNear && !this.results.domNode.querySelector(':focus-visible')) this.results.fold()
  }
}
