import type Point from '../geometry/Point'
import Graphic from '../graphic'
import InfoTemplate from '../InfoTemplate'
import type FeatureLayer from '../layers/FeatureLayer'
import type GraphicsLayer from '../layers/GraphicsLayer'
import whenLoaded from '../layers/whenLoaded'
import type CorvaneMap from '../map'
import goTo from '../map/goTo'
import { openPopupFor } from '../map/showFeatures'
import jsapi from '../nls/jsapi'
import Font from '../symbols/Font'
import { fromJson as symbolFromJson } from '../symbols/jsonUtils'
import type MapSymbol from '../symbols/MapSymbol'
import PictureMarkerSymbol from '../symbols/PictureMarkerSymbol'
import TextSymbol from '../symbols/TextSymbol'
import Locator from '../tasks/locator'
import worldGeocoder from '../tasks/worldGeocoder'
import { swapResultCoordinates } from './search/coordinates'
import createDefaultSymbol from './search/createDefaultSymbol'
import createRecordTemplate from './search/createRecordTemplate'
import createWhereClause from './search/createWhereClause'
import pointer from './search/images/search-pointer.png'
import { createNoResults, getSuggestionName } from './search/menus'
import { defaults, type SearchOptions } from './search/options'
import parseQuery, { type SearchQuery } from './search/parseQuery'
import { contentTemplate, createPopupAttributes, handlePopupClick } from './search/popupContent'
import requestAll from './search/requestAll'
import SearchBox from './search/SearchBox'
import { findRecords, isPaged, suggestRecords } from './search/searchLayer'
import { findAddress, findPlaces, suggestPlaces } from './search/searchLocator'
import sortResponses from './search/sortResponses'
import toResult, { type ResponseItem } from './search/toResult'
import type {
  AnySuggestion,
  BySource,
  DisplayOptions,
  SearchRequest,
  SearchResponse,
  SearchResult,
  SearchSource,
  SourceIndex,
} from './search/types'

export type { SearchOptions, SearchQuery, SearchResponse, SearchResult, SearchSource, SourceIndex }

export interface SearchEvents {
  load: object
  'suggest-results': BySource<AnySuggestion>
  'search-results': SearchResponse
  'select-result': { result: SearchResult; source: SearchSource | null; sourceIndex: SourceIndex }
  'clear-search': object
}

const texts = jsapi.widgets.Search.main

/** Timeouts in milliseconds: `first` for the first response, then `others` for the rest. */
const timeouts = { suggestions: { first: 10_000, others: 2500 }, results: { first: 30_000, others: 5000 } }

/** Searches several sources for places and records, moves the map to the result, and shows it in a pop-up. */
export default class Search extends SearchBox<SearchEvents> {
  override readonly declaredClass = 'corvane.controls.Search'
  declare map: CorvaneMap | null
  declare suggestionDelay: number
  declare enableSuggestions: boolean
  declare enableInfoWindow: boolean
  declare showInfoWindowOnSelect: boolean
  declare enableHighlight: boolean
  declare enableLabel: boolean
  declare autoNavigate: boolean
  declare autoSelect: boolean
  declare addLayersFromMap: boolean
  declare zoomScale: number
  declare graphicsLayer: GraphicsLayer | null
  declare maxResults: number
  declare locationToAddressDistance: number
  declare minCharacters: number
  declare labelSymbol: MapSymbol | null
  declare infoTemplate: InfoTemplate | null
  readonly defaultSource = createWorldSource()

  /** The marker of the selected result. It exists even if it isn't drawn. */
  highlightGraphic: Graphic | null = null
  labelGraphic: Graphic | null = null
  searchResults: BySource<SearchResult> | null = null
  selectedResult: SearchResult | null = null

  /** The suggestion that the text in the box comes from. */
  #selectedSuggestion: { source?: SearchSource; request: SearchRequest } | null = null
  /** Cancels the current request for suggestions. */
  #suggestionController: AbortController | null = null
  /** Counts searches and selections, so that results of an earlier search can be ignored. */
  #searchCount = 0

  constructor(options: SearchOptions = {}, node?: HTMLElement | string | null) {
    super(node)
    const { sources, activeSourceIndex, ...settings } = { ...defaults, ...options }
    this.labelSymbol = new TextSymbol('', new Font(14, 'normal', 'normal', 'bold', 'Arial'), labelColor)
    this.infoTemplate = new InfoTemplate(texts.searchResult, contentTemplate)
    Object.assign(this, settings)
    this.sources = sources ?? [this.defaultSource]
    this.activeSourceIndex = activeSourceIndex
    this.listen(document, 'click', ({ target }) => this.#handleDocumentClick(target as Element), {
      capture: true,
    })
  }

  /** Fires "load" once all sources are known, but never before this method returns. */
  override startup(): void {
    super.startup()
    const { map } = this
    const ready = this.addLayersFromMap && map ? this.#addMapLayers(map) : Promise.resolve()
    void ready.then(() => this.emit('load', {}))
  }

  override destroy(): void {
    this.cancelSuggestions()
    this.#searchCount++
    this.clearGraphics()
    super.destroy()
  }

  // The text, and the suggestion behind it

  override get value(): string {
    return super.value
  }

  override set value(value: string) {
    if (value !== super.value) this.#selectedSuggestion = null
    super.value = value
    this.reportChanges()
  }

  override get activeSourceIndex(): SourceIndex {
    return super.activeSourceIndex
  }

  override set activeSourceIndex(index: SourceIndex) {
    // A suggestion is only valid for the source that made it.
    if (index !== super.activeSourceIndex) this.#selectedSuggestion = null
    super.activeSourceIndex = index
  }

  /** The key of the suggestion that the text comes from, or null if the user typed the text. */
  get magicKey(): string | null {
    return this.#selectedSuggestion?.request.magicKey ?? null
  }

  set magicKey(magicKey: string | null) {
    this.#selectedSuggestion = magicKey ? { request: { text: this.value, magicKey } } : null
  }

  // Suggestions

  protected override async scheduleSuggestions(): Promise<void> {
    this.cancelSuggestions()
    // If the user continues typing, ignore the results for the previous text.
    if (this.isLoading) {
      this.#searchCount++
      this.showLoading(false)
    }
    const { signal } = (this.#suggestionController = new AbortController())
    await new Promise((resolve) => setTimeout(resolve, this.suggestionDelay))
    if (signal.aborted) return
    const { value: text, activeSourceIndex } = this
    const requests = this.#getSourceIndexes(activeSourceIndex).map(
      (index) => (requestSignal: AbortSignal) => this._suggest({ index, text }, requestSignal),
    )
    this.inputNode.ariaBusy = 'true'
    const responses = await requestAll(requests, timeouts.suggestions, signal)
    if (signal.aborted) return
    this.inputNode.ariaBusy = null
    const { results, errors } = sortResponses(responses, activeSourceIndex, text)
    this.suggestResults = results ?? {}
    this.showSuggestions(text, errors)
    this.emit('suggest-results', this.suggestResults)
  }

  protected override cancelSuggestions(): void {
    this.#suggestionController?.abort()
    this.#suggestionController = null
    this.inputNode.ariaBusy = null
  }

  protected override selectSuggestion(index: number, suggestionIndex: number): void {
    const suggestion = this.suggestResults?.[index]?.[suggestionIndex]
    const source = this.sources[index]
    if (!suggestion || !source) return
    this.value = getSuggestionName(suggestion)
    const request =
      'text' in suggestion
        ? { text: suggestion.text, magicKey: suggestion.magicKey }
        : { _objectId: suggestion.feature!.attributes[source.featureLayer!.objectIdField] as number }
    this.#selectedSuggestion = { source, request }
    this.reportChanges()
    void this.search()
  }

  /** The request for a text. If the text comes from a suggestion, it asks for exactly that place or record. */
  #createRequest(text: string | undefined): SearchRequest {
    const { source, request } = (text === this.value && this.#selectedSuggestion) || {}
    if (!source) return { ...request }
    const index = this.sources.indexOf(source)
    return index < 0 ? {} : { ...request, index }
  }

  /** Requests suggestions from one source. Undefined if the source can't make any for this text. */
  async _suggest(
    { index = this.activeSourceIndex, text = this.value }: SearchRequest = {},
    signal?: AbortSignal,
  ): Promise<AnySuggestion[] | undefined> {
    const source = this.#getSource(index)
    const { enableSuggestions = this.enableSuggestions, featureLayer } = source
    const typed = text.trim()
    if (!enableSuggestions || !typed || text.length < (source.minCharacters || this.minCharacters))
      return undefined
    if (featureLayer) await this._featureLayerLoaded(featureLayer)
    if (!isPaged(source)) return undefined
    const options = { map: this.map, limit: source.maxSuggestions || this.maxSuggestions, signal }
    const searchText = addAffixes(source, typed)
    if (source.locator) return suggestPlaces(source, searchText, options)
    const records = await suggestRecords(source, searchText, options)
    return records?.map((record) => this._hydrateResult(record, index, true))
  }

  // Searching

  protected override searchValue(): void {
    void this.search()
  }

  /**
   * Searches the active source, all sources, or the one that a query specifies, for the text in the box, another text,
   * a location, or a suggestion. Resolves with the results by source, or null if there are none. Never rejects.
   */
  async search(query?: SearchQuery | null): Promise<BySource<SearchResult> | null> {
    this.cancelSuggestions()
    const searchId = ++this.#searchCount
    const { value } = this
    const parsedQuery = parseQuery(query) ?? { text: value }
    const request = { ...parsedQuery, ...this.#createRequest(parsedQuery.text) }
    await waitForMap(this.map)
    const isCurrent = () => searchId === this.#searchCount && !this.destroyed
    if (isCurrent()) {
      this._hideMenus()
      this.showLoading(true)
      this.#closePopup()
      this.clearGraphics()
    }
    const index = request.index ?? this.activeSourceIndex
    const requests = this.#getSourceIndexes(index).map(
      (sourceIndex) => (signal: AbortSignal) => this._search({ ...request, index: sourceIndex }, signal),
    )
    const response = this._formatResults(await requestAll(requests, timeouts.results), index, value)
    const { results, numResults, errors } = response
    // The caller of an earlier search still gets its results.
    if (!isCurrent()) return results
    this.searchResults = results
    this.showLoading(false)
    const retry = () => void this.search(query)
    // If a source failed, it might have had results, so don't say that there are none.
    if (!numResults) this.showNoResults(errors ? [] : createNoResults(parsedQuery.text), errors, retry)
    this.emit('search-results', response)
    if (numResults && isCurrent()) {
      if (this.autoSelect) this._selectFirstResult(results!)
      if (errors) this.showNoResults([], errors, retry)
    }
    return results
  }

  /** Searches one source. Undefined if none of its fields can contain the text. */
  async _search(request: SearchRequest = {}, signal?: AbortSignal): Promise<SearchResult[] | undefined> {
    const { index = this.activeSourceIndex, magicKey } = request
    const source = this.#getSource(index)
    const location = request.geometry ?? request.point ?? request.latlon ?? request._objectId
    let text = (request.text ?? (location == null ? this.value : undefined))?.trim()
    if (text && !magicKey) text = addAffixes(source, text)
    const { map, locationToAddressDistance: distance } = this
    const options = { map, distance, limit: source.maxResults || this.maxResults, signal }
    if (source.featureLayer) await this._featureLayerLoaded(source.featureLayer)
    const items = await (source.locator ? findPlaces : findRecords)(source, { ...request, text }, options)
    return items?.map((item) => this._hydrateResult(item, index))
  }

  /** The address of a place, as a list of one result. */
  async _reverseGeocodePoint(index: number, point: Point): Promise<SearchResult[]> {
    const { map, locationToAddressDistance: distance } = this
    const candidates = await findAddress(this.sources[index], point, { map, distance })
    return candidates.map((candidate) => this._hydrateResult(candidate, index))
  }

  _whereClause = createWhereClause
  _formatResults = sortResponses

  /** Converts a response to a result, named as configured for its source. The response may also come from elsewhere. */
  _hydrateResult(item: ResponseItem, index?: SourceIndex, isSuggestion?: false): SearchResult
  _hydrateResult(item: ResponseItem, index: SourceIndex, isSuggestion: boolean): AnySuggestion
  _hydrateResult(item: ResponseItem, index?: SourceIndex, isSuggestion = false): AnySuggestion {
    const { map, zoomScale } = this
    const source = typeof index === 'number' ? this.sources[index] : undefined
    return toResult(item, { map, source, zoomScale, isSuggestion })
  }

  async _featureLayerLoaded(layer: FeatureLayer): Promise<FeatureLayer> {
    if (layer.loadError) throw new Error('Layer failed to load.', { cause: layer.loadError })
    return whenLoaded(layer).catch((cause) => {
      throw new Error('Layer could not be loaded.', { cause })
    })
  }

  #getSourceIndexes(index: SourceIndex): SourceIndex[] {
    return index === 'all' ? [...this.sources.keys()] : [index]
  }

  #getSource(index: SourceIndex): SearchSource {
    const source = index === 'all' ? undefined : this.sources[index]
    if (!source) throw new Error('Source is undefined')
    if (!source.locator && !source.featureLayer) throw new Error('Invalid source')
    return source
  }

  async #addMapLayers(map: CorvaneMap): Promise<void> {
    await waitForMap(map)
    const layers = map.graphicsLayerIds.map((id) => map.getLayer(id) as FeatureLayer)
    const loaded = await requestAll(
      layers.map((layer) => () => this._featureLayerLoaded(layer)),
      timeouts.results,
    )
    const newSources = loaded
      .filter((layer) => !(layer instanceof Error) && layer.type === 'Feature Layer')
      .map((layer) => ({
        featureLayer: layer as FeatureLayer,
        name: (layer as FeatureLayer).name,
        enableSuggestions: true,
      }))
    if (newSources.length) this.sources = [...this.sources, ...newSources]
  }

  // The selected result

  _selectFirstResult(results: BySource<SearchResult>): void {
    const first = Object.values(results).find((list) => list.length)?.[0]
    if (first) this.select(first)
  }

  /** Marks a result on the map, moves there, and opens a pop-up, unless the control or its source turns these off. */
  select(result: SearchResult): void {
    const { feature } = result
    if (!feature) return
    const searchId = ++this.#searchCount
    const sourceIndex = this.#findSourceIndex(result)
    const source = (sourceIndex === 'all' ? null : this.sources[sourceIndex]) ?? null
    const options = this.#getDisplayOptions(result, source)
    this._hideMenus()
    this.showLoading(false)

    const { geometry } = feature
    const { attributes, markup } = this.#getPopupAttributes(result)
    const layer = this.graphicsLayer ?? this.map?.graphics
    const label = this.labelGraphic ?? new Graphic()
    label
      .setGeometry(geometry)
      .setAttributes(attributes)
      .setSymbol(labelWithName(options.labelSymbol, result.name))
    toggleGraphic(label, layer, options.enableLabel)
    const highlight = this.highlightGraphic ?? new Graphic()
    highlight.markup = markup
    highlight.setGeometry(geometry).setAttributes(attributes)
    highlight.setSymbol(labelWithName(options.highlightSymbol, result.name))
    highlight.setInfoTemplate(options.enableInfoWindow ? options.infoTemplate! : null)
    toggleGraphic(highlight, layer, options.enableHighlight)
    // Set these last, so that watchers get complete graphics.
    this.highlightGraphic = highlight
    this.labelGraphic = label
    this.selectedResult = result

    void this.#showOnMap(result, options, () => searchId === this.#searchCount)
    this.emit('select-result', { result, source, sourceIndex })
  }

  /** Opens the pop-up after the map has arrived, because its position depends on the room there. */
  async #showOnMap(result: SearchResult, options: DisplayOptions, isCurrent: () => boolean): Promise<void> {
    const { map, highlightGraphic: graphic } = this
    if (!map || !graphic) return
    const { extent, scale, feature } = result
    if (options.autoNavigate && extent)
      await (scale ? goTo(map, feature!, { scale }) : goTo(map, extent)).catch((error) => {
        if (isCurrent()) console.error(error)
      })
    // Tell screen readers where the map went, and then repeat the current status: a source may have failed.
    if (options.autoNavigate && isCurrent())
      this.announce(`${result.name} ${this.attached('status').textContent}`.trim())
    if (options.enableInfoWindow && options.showInfoWindowOnSelect && isCurrent())
      await openPopupFor(map, [graphic])
  }

  /** The control's own settings, overridden by those of the result's source. */
  #getDisplayOptions({ feature }: SearchResult, source: SearchSource | null): DisplayOptions {
    const controlOptions: DisplayOptions = {
      highlightSymbol: createDefaultSymbol(feature!.geometry?.type, this.map?.getBasemap()),
      labelSymbol: this.labelSymbol,
      enableHighlight: this.enableHighlight,
      enableLabel: this.enableLabel,
      autoNavigate: this.autoNavigate,
      showInfoWindowOnSelect: this.showInfoWindowOnSelect,
      enableInfoWindow: this.enableInfoWindow,
      infoTemplate: source?.featureLayer?.infoTemplate ?? this.infoTemplate,
    }
    const names = Object.keys(controlOptions) as (keyof DisplayOptions)[]
    const options = Object.assign(
      controlOptions,
      ...names.map((name) => source?.[name] != null && { [name]: source[name] }),
    )
    if (source?.featureLayer && options.infoTemplate !== this.infoTemplate)
      options.infoTemplate = createRecordTemplate(source.featureLayer, options.infoTemplate)
    return options
  }

  /** The active source's index if the result isn't from the last search. */
  #findSourceIndex(result: SearchResult): SourceIndex {
    const entry = Object.entries(this.searchResults ?? {}).find(([, list]) => list.includes(result))
    return entry ? Number(entry[0]) : this.activeSourceIndex
  }

  #getPopupAttributes(result: SearchResult): ReturnType<typeof createPopupAttributes> {
    const { _moreResultsId: id, searchResults: results, sources, theme } = this
    const getLimit = (source: SearchSource) => source.maxResults || this.maxResults
    return createPopupAttributes(result, { id, theme, results, sources, getLimit })
  }

  /** Any pop-up template can include the other results, so their clicks are handled here. */
  #handleDocumentClick(target: Element): void {
    const action = handlePopupClick(target, this._moreResultsId)
    if (action === 'switch') this.#switchCoordinates(this.selectedResult!)
    else if (action) this.select(this.searchResults![action.sourceIndex]![action.index]!)
  }

  get _moreResultsId(): string {
    return `${this.id}_more_results`
  }

  /** Selects the result with its two coordinates swapped, which also replaces the original in the results. */
  #switchCoordinates(result: SearchResult): void {
    const switched = swapResultCoordinates(result)
    if (!switched) return
    for (const list of Object.values(this.searchResults ?? {})) {
      const index = list.indexOf(result)
      if (index >= 0) list[index] = switched
    }
    this.select(switched)
  }

  // Clearing

  clear(): void {
    this.cancelSuggestions()
    this.#searchCount++
    this.clearGraphics()
    this.value = ''
    this.#selectedSuggestion = null
    this.searchResults = this.suggestResults = this.selectedResult = null
    this.reportChanges()
    this.showSuggestions('', null)
    this._hideMenus()
    this.#closePopup()
    this.showLoading(false)
    this.emit('clear-search', {})
  }

  /** Removes the graphics of the selected result from the map. */
  clearGraphics(): void {
    for (const graphic of [this.highlightGraphic, this.labelGraphic]) if (graphic) toggleGraphic(graphic)
    this.highlightGraphic = this.labelGraphic = null
  }

  #closePopup(): void {
    this.map?.infoWindow?.hide()
  }
}

const labelColor = [181, 56, 46, 0.9]

function createWorldSource(): SearchSource {
  const symbol = new PictureMarkerSymbol(pointer, 36, 36).setOffset(9, 18)
  return {
    locator: new Locator(worldGeocoder.url),
    singleLineFieldName: worldGeocoder.description.singleLineAddressField.name,
    outFields: ['Addr_type', 'Match_addr', 'StAddr', 'City'],
    name: texts.corvaneLocatorName,
    placeholder: texts.placeholder,
    localSearchOptions: { minScale: 300_000, distance: 50_000 },
    highlightSymbol: symbol,
  }
}

async function waitForMap(map: CorvaneMap | null): Promise<void> {
  if (map && !map.loaded) await new Promise((resolve) => map.once('load', resolve))
}

function addAffixes({ prefix = '', suffix = '' }: SearchSource, text: string): string {
  return prefix + text + suffix
}

/** A text symbol shows the result's name. */
function labelWithName(symbol: MapSymbol | null | undefined, name: string): MapSymbol | null {
  if (!(symbol instanceof TextSymbol)) return symbol ?? null
  return (symbolFromJson(symbol.toJson()) as TextSymbol).setText(name)
}

function toggleGraphic(graphic: Graphic, layer?: GraphicsLayer | null, isShown = false): void {
  const current = graphic.getLayer()
  if (isShown && !current) layer?.add(graphic)
  else if (!isShown) current?.remove(graphic)
}
