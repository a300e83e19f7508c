import make from 'toolkit/make'
import registry from 'toolkit/registry'
import { escapeHTML } from 'toolkit/template'
import type Extent from '../geometry/Extent'
import analysis from '../nls/analysis'
import type SpatialReference from '../SpatialReference'
import _EventedWidget from './_EventedWidget'
import CardGrid from './browseItems/CardGrid'
import createTitleClause from './browseItems/createTitleClause'
import fillCard from './browseItems/fillCard'
import ItemPortal, { type PortalItem } from './browseItems/ItemPortal'
import PortalItemStore, { type QueryOptions } from './browseItems/PortalItemStore'
import projectExtent from './browseItems/projectExtent'
import SummaryPopup from './browseItems/SummaryPopup'
import '../css/BrowseItems.css'

/** Finds the items that are shown first. A plugin without `fetchData` requests them as soon as it is added. */
export interface BrowsePlugin {
  fetchData?(): Promise<unknown>
}

interface PluginClass {
  add(browser: BrowseItems, options?: object): void
  remove(browser: BrowseItems): void
}

registry.add({
  'corvane/controls/analysis/PluginAnalysisLayers': () => import('./analysis/PluginAnalysisLayers'),
})

export interface BrowseItemsOptions {
  portalUrl: string
  /** The response of the portal's `portals/self`. */
  self?: object | null
  /** The module that supplies the first query; without one, the owner calls `_fetchItems`. */
  plugin?: string
  categories?: { label: string; value: string }[]
  /** The search field that categories are looked up in. */
  categoryType?: string
  /** The category that `reset` selects, by default the first one. */
  selectedCategory?: string
  /** The order of every search after the first. */
  sortAttribute?: string
  sortDescending?: boolean
  pagingLinks?: number
  itemsPerPage?: number
  extent?: Extent | null
  useExtent?: boolean
  /** Closes an item's summary as soon as the pointer leaves its card. */
  closePopupPerRow?: boolean
  /** Milliseconds to wait before each search, and after the last key before a search for a title. */
  fetchTimeout?: number
  searchKeypressDelay?: number
  /** Markup of a card, filled by `fillCard`. */
  galleryTemplate?: string
  formatItemTitle?: (item: PortalItem) => string
  formatThumbnail?: (item: PortalItem) => string
  class?: string
  style?: string
}

const texts = analysis.browseLayersDlg

const template = `
<div class="corvaneBrowseItems">
  <div class="search">
    <span data-attach-point="categorySelect"></span>
    <span data-attach-point="search"><input type="search" class="corvaneSearchBox" aria-label="\${search}" placeholder="\${search}"></span>
  </div>
  <div class="grid" data-attach-point="grid"></div>
</div>`

const defaultTemplate = '${item:_formatThumbnail}${item:_formatItemTitle}'

let count = 0

/** A gallery of a portal's items, filtered by category, title, and extent. */
export default class BrowseItems extends _EventedWidget<{
  'select-change': { selection: PortalItem | null }
}> {
  override readonly declaredClass = 'corvane.controls.BrowseItems'
  readonly id = `corvaneBrowseItems${count++}`
  readonly _portal: ItemPortal
  plugIn: BrowsePlugin | null = null
  /** Null until the first search. */
  grid: CardGrid | null = null
  #options: BrowseItemsOptions
  #extent: Extent | null
  #useExtent: boolean
  /** The query without category and title. */
  #baseQuery = ''
  #categorySelect: HTMLSelectElement | null = null
  #searchBox = this.attached('search').querySelector('input')!
  #searchTimer = 0
  #popup = new SummaryPopup()

  constructor(options: BrowseItemsOptions, node?: HTMLElement | string | null) {
    super({ template, texts, baseClass: options.class }, node)
    if (options.style) this.domNode.style.cssText += options.style
    this.#options = options
    this.#extent = options.extent ?? null
    this.#useExtent = options.useExtent ?? false
    this._portal = new ItemPortal(options.portalUrl, options.self)
    for (const name of ['grid', 'categorySelect', 'search']) this.attached(name).id = `${this.id}_${name}`
    this.listen(this.#searchBox, 'input', () => this.#scheduleSearch())
    this.own({ remove: () => clearTimeout(this.#searchTimer) })
    this.own({ remove: () => this._closePopup() })
  }

  /** Starts the first search. */
  override startup(): void {
    if (this.started) return
    super.startup()
    const { plugin } = this.#options
    if (!plugin) return
    void this.load(
      async () => {
        const Plugin = (await registry.load(plugin)) as PluginClass
        Plugin.add(this)
        await this.plugIn?.fetchData?.()
      },
      () => {},
      this.attached('grid'),
    )
  }

  get selection(): PortalItem | null {
    return this.grid?.selection ?? null
  }

  get extent(): Extent | null {
    return this.#extent
  }

  set extent(extent: Extent | null) {
    const hasChanged = JSON.stringify(extent) !== JSON.stringify(this.#extent)
    this.#extent = extent
    if (hasChanged && this.#useExtent) this.#refresh()
  }

  get useExtent(): boolean {
    return this.#useExtent
  }

  set useExtent(useExtent: boolean) {
    if (useExtent === this.#useExtent) return
    this.#useExtent = useExtent
    this.#refresh()
  }

  /** Searches for the items that match a query, and a title if one is given. Resolves with the grid. */
  _fetchItems(query: string, title?: string): Promise<CardGrid> {
    this.#baseQuery = query
    return this.#fetch(query, title)
  }

  async #fetch(filter: string, title = ''): Promise<CardGrid> {
    const { fetchTimeout = 60, sortAttribute = 'title', sortDescending = false } = this.#options
    await new Promise((resolve) => setTimeout(resolve, fetchTimeout))
    const isFirst = !this.grid
    const grid = (this.grid ??= this.#makeGrid())
    if (this.destroyed) return grid
    grid.query = filter + createTitleClause(title)
    grid.queryOptions.sort = isFirst
      ? [{ attribute: 'title' }]
      : [{ attribute: sortAttribute, descending: sortDescending }]
    this.#refresh()
    return grid
  }

  #refresh(): void {
    if (!this.grid) return
    this._closePopup()
    const extentOptions: QueryOptions = { extent: this.#extent, useExtent: this.#useExtent }
    Object.assign(this.grid.queryOptions, extentOptions)
    void this.grid.refresh()
  }

  #makeGrid(): CardGrid {
    const { pagingLinks = 2, itemsPerPage = 6, categories } = this.#options
    const store = new PortalItemStore({ portal: this._portal })
    const grid = this.own(
      new CardGrid({
        store,
        itemsPerPage,
        pagingLinks,
        renderCard: (item, card) => this.#renderCard(item, card),
      }),
    ).placeAt(this.attached('grid'))
    this.own(grid.on('select-change', (event) => this.emit('select-change', event)))
    this.listen(grid.domNode, 'refresh', () => this._closePopup())
    this.listen(grid.domNode, 'pointerleave', () => this._closePopup())
    if (categories?.length) this.#makeCategories(categories)
    return grid
  }

  #makeCategories(categories: { label: string; value: string }[]): void {
    const select = make('select', '', { ariaLabel: texts.category })
    select.append(...categories.map(({ label, value }) => make('option', '', { value, textContent: label })))
    this.listen(select, 'change', () => this.#search())
    this.attached('categorySelect').append(select)
    this.#categorySelect = select
  }

  #scheduleSearch(): void {
    this._closePopup()
    clearTimeout(this.#searchTimer)
    this.#searchTimer = window.setTimeout(() => this.#search(), this.#options.searchKeypressDelay ?? 250)
  }

  /** Searches for the selected category and the typed title. */
  #search(): void {
    clearTimeout(this.#searchTimer)
    const { categoryType = 'tags' } = this.#options
    const category = this.#categorySelect?.value
    const clause = category ? ` AND (${categoryType}:${category})` : ''
    void this.#fetch(this.#baseQuery + clause, this.#searchBox.value)
  }

  /** Selects the default category again, and clears the title. */
  reset(): void {
    if (!this.grid) return
    const { selectedCategory, categories = [] } = this.#options
    const category = selectedCategory ?? categories[0]?.value
    const isSame =
      !this.#searchBox.value && (!this.#categorySelect || this.#categorySelect.value === category)
    if (this.#categorySelect) this.#categorySelect.value = category!
    this.#searchBox.value = ''
    if (!isSame) this.#search()
  }

  /** Clears the selection and the title, because the next item that the user looks for rarely has the same title. */
  clear(): void {
    this._closePopup()
    this.grid?.clearSelection()
    if (!this.#searchBox.value) return
    this.#searchBox.value = ''
    this.#search()
  }

  doProject(extent: Extent, target: SpatialReference) {
    return projectExtent(extent, target)
  }

  _formatItemTitle(item: PortalItem): string {
    const { formatItemTitle = ({ title, name }) => escapeHTML(title || name) } = this.#options
    return formatItemTitle(item)
  }

  _formatThumbnail(item: PortalItem): string {
    const { formatThumbnail = ({ thumbnailUrl }) => `<img alt="" src="${escapeHTML(thumbnailUrl)}">` } =
      this.#options
    return formatThumbnail(item)
  }

  _closePopup(): void {
    this.#popup.close()
  }

  #renderCard(item: PortalItem, card: HTMLElement): void {
    const { galleryTemplate = defaultTemplate, closePopupPerRow } = this.#options
    const format = (name: string) =>
      name === '_formatThumbnail' ? this._formatThumbnail(item) : this._formatItemTitle(item)
    fillCard(card, item, galleryTemplate, format, `${this._portal.staticImagesUrl}/desktopapp.png`)
    const showSummary = () => this.#popup.open(card, item.snippet)
    card.addEventListener('pointerenter', ({ pointerType }) => pointerType === 'mouse' && showSummary())
    card.addEventListener('focus', () => card.matches(':focus-visible') && showSummary())
    card.addEventListener('blur', () => this._closePopup())
    if (closePopupPerRow) card.addEventListener('pointerleave', () => this._closePopup())
  }
}
