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
import askAll from './search/askAll'
import { findRecords, isPaged, suggestRecords } from './search/askLayer'
import { addressAt, findPlaces, suggestPlaces } from './search/askLocator'
import asRecordOf from './search/asRecordOf'
import { switchedResult } from './search/coordinates'
import defaultSymbol from './search/defaultSymbol'
import pointer from './search/images/search-pointer.png'
import { nameOfSuggestion, noResults } from './search/menus'
import { defaults, type SearchOptions } from './search/options'
import { content, popupAttributes, pressed } from './search/popupContent'
import readQuery, { type SearchQuery } from './search/readQuery'
import SearchBox from './search/SearchBox'
import sortAnswers from './search/sortAnswers'
import toResult, { type Answer } from './search/toResult'
import type {
  AnySuggestion,
  BySource,
  Look,
  SearchAnswer,
  SearchRequest,
  SearchResult,
  SearchSource,
  SourceIndex,
} from './search/types'
import whereClause from './search/whereClause'

export type { SearchAnswer, SearchOptions, SearchQuery, SearchResult, SearchSource, SourceIndex }

export interface SearchEvents {
  load: object
  'suggest-results': BySource<AnySuggestion>
  'search-results': SearchAnswer
  'select-result': { result: SearchResult; source: SearchSource | null; sourceIndex: SourceIndex }
  'clear-search': object
}

const texts = jsapi.widgets.Search.main

/** Timeouts in milliseconds: `whole` until the first source responds, and then `more` for the others. */
const patience = { suggestions: { whole: 10_000, more: 2500 }, results: { whole: 30_000, more: 5000 } }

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
  readonly defaultSource = worldSource()

  /** The marker of the selected result. It exists even if it isn't drawn. */
  highlightGraphic: Graphic | null = null
  labelGraphic: Graphic | null = null
  searchResults: BySource<SearchResult> | null = null
  selectedResult: SearchResult | null = null

  /** The suggestion that the text in the box comes from. */
  #picked: { source?: SearchSource; request: SearchRequest } | null = null
  /** Cancels the current request for suggestions. */
  #suggesting: AbortController | null = null
  /** Counts searches and selections, so that results of an earlier search can be ignored. */
  #turn = 0

  constructor(options: SearchOptions = {}, node?: HTMLElement | string | null) {
    super(node)
    const { sources, activeSourceIndex, ...own } = { ...defaults, ...options }
    this.labelSymbol = new TextSymbol('', new Font(14, 'normal', 'normal', 'bold', 'Arial'), labelColor)
    this.infoTemplate = new InfoTemplate(texts.searchResult, content)
    Object.assign(this, own)
    this.sources = sources ?? [this.defaultSource]
    this.activeSourceIndex = activeSourceIndex
    this.listen(document, 'click', ({ target }) => this.#pressInPopup(target as Element), { capture: true })
  }

  /** Fires "load" once all sources are known. */
  override startup(): void {
    super.startup()
    if (this.addLayersFromMap && this.map) void this.#addLayersOf(this.map).then(() => this.emit('load', {}))
    else this.emit('load', {})
  }

  override destroy(): void {
    this.stopSuggesting()
    this.#turn++
    this.clearGraphics()
    super.destroy()
  }

  // The text, and the suggestion behind it

  override get value(): string {
    return super.value
  }

  override set value(value: string) {
    if (value !== super.value) this.#picked = null
    super.value = value
    this.changed()
  }

  override get activeSourceIndex(): SourceIndex {
    return super.activeSourceIndex
  }

  override set activeSourceIndex(index: SourceIndex) {
    // A suggestion is only valid for the source that made it.
    if (index !== super.activeSourceIndex) this.#picked = null
    super.activeSourceIndex = index
  }

  /** The key of the suggestion that the text comes from, or null if the user typed the text. */
  get magicKey(): string | null {
    return this.#picked?.request.magicKey ?? null
  }

  set magicKey(magicKey: string | null) {
    this.#picked = magicKey ? { request: { text: this.value, magicKey } } : null
  }

  // Suggestions

  protected override async suggestSoon(): Promise<void> {
    this.stopSuggesting()
    // If the user continues typing, ignore the results for the previous text.
    if (this.isLoading) {
      this.#turn++
      this.showLoading(false)
    }
    const { signal } = (this.#suggesting = new AbortController())
    await new Promise((resolve) => setTimeout(resolve, this.suggestionDelay))
    if (signal.aborted) return
    const { value: text, activeSourceIndex } = this
    const asks = this.#indexesFor(activeSourceIndex).map(
      (index) => (ended: AbortSignal) => this._suggest({ index, text }, ended),
    )
    this.inputNode.ariaBusy = 'true'
    const answers = await askAll(asks, patience.suggestions, signal)
    if (signal.aborted) return
    this.inputNode.ariaBusy = null
    const { results, errors } = sortAnswers(answers, activeSourceIndex, text)
    this.suggestResults = results ?? {}
    this.showSuggestions(text, errors)
    this.emit('suggest-results', this.suggestResults)
  }

  protected override stopSuggesting(): void {
    this.#suggesting?.abort()
    this.#suggesting = null
    this.inputNode.ariaBusy = null
  }

  protected override pickSuggestion(index: number, place: number): void {
    const suggestion = this.suggestResults?.[index]?.[place]
    const source = this.sources[index]
    if (!suggestion || !source) return
    this.value = nameOfSuggestion(suggestion)
    const request =
      'text' in suggestion
        ? { text: suggestion.text, magicKey: suggestion.magicKey }
        : { _objectId: suggestion.feature!.attributes[source.featureLayer!.objectIdField] as number }
    this.#picked = { source, request }
    this.changed()
    void this.search()
  }

  /** The request for a text. If the text comes from a suggestion, it asks for exactly that place or record. */
  #requestFor(text: string | undefined): SearchRequest {
    const { source, request } = (text === this.value && this.#picked) || {}
    if (!source) return { ...request }
    const index = this.sources.indexOf(source)
    return index < 0 ? {} : { ...request, index }
  }

  /** Requests suggestions from one source. Undefined if the source can't make any for this text. */
  async _suggest(
    { index = this.activeSourceIndex, text = this.value }: SearchRequest = {},
    signal?: AbortSignal,
  ): Promise<AnySuggestion[] | undefined> {
    const source = this.#sourceAt(index)
    const { enableSuggestions = this.enableSuggestions, featureLayer } = source
    const typed = text.trim()
    if (!enableSuggestions || !typed || text.length < (source.minCharacters || this.minCharacters))
      return undefined
    if (featureLayer) await this._featureLayerLoaded(featureLayer)
    if (!isPaged(source)) return undefined
    const asking = { map: this.map, limit: source.maxSuggestions || this.maxSuggestions, signal }
    const asked = around(source, typed)
    if (source.locator) return suggestPlaces(source, asked, asking)
    const records = await suggestRecords(source, asked, asking)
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
    this.stopSuggesting()
    const turn = ++this.#turn
    const { value } = this
    const given = readQuery(query) ?? { text: value }
    const request = { ...given, ...this.#requestFor(given.text) }
    await mapLoaded(this.map)
    const isLast = () => turn === this.#turn && !this.destroyed
    if (isLast()) {
      this._hideMenus()
      this.showLoading(true)
      this.#closePopup()
      this.clearGraphics()
    }
    const index = request.index ?? this.activeSourceIndex
    const asks = this.#indexesFor(index).map(
      (one) => (ended: AbortSignal) => this._search({ ...request, index: one }, ended),
    )
    const answer = this._formatResults(await askAll(asks, patience.results), index, value)
    const { results, numResults, errors } = answer
    // The caller of an earlier search still gets its results.
    if (!isLast()) return results
    this.searchResults = results
    this.showLoading(false)
    const again = () => void this.search(query)
    // If a source failed, it might have had results, so don't say that there are none.
    if (!numResults) this.showNoResults(errors ? [] : noResults(given.text), errors, again)
    this.emit('search-results', answer)
    if (numResults && isLast()) {
      if (this.autoSelect) this._selectFirstResult(results!)
      if (errors) this.showNoResults([], errors, again)
    }
    return results
  }

  /** Searches one source. Undefined if none of its fields can contain the text. */
  async _search(request: SearchRequest = {}, signal?: AbortSignal): Promise<SearchResult[] | undefined> {
    const { index = this.activeSourceIndex, magicKey } = request
    const source = this.#sourceAt(index)
    const place = request.geometry ?? request.point ?? request.latlon ?? request._objectId
    let text = (request.text ?? (place == null ? this.value : undefined))?.trim()
    if (text && !magicKey) text = around(source, text)
    const { map, locationToAddressDistance: distance } = this
    const asking = { map, distance, limit: source.maxResults || this.maxResults, signal }
    if (source.featureLayer) await this._featureLayerLoaded(source.featureLayer)
    const found = await (source.locator ? findPlaces : findRecords)(source, { ...request, text }, asking)
    return found?.map((answer) => this._hydrateResult(answer, index))
  }

  /** The address of a place, as a list of one result. */
  async _reverseGeocodePoint(index: number, point: Point): Promise<SearchResult[]> {
    const { map, locationToAddressDistance: distance } = this
    const found = await addressAt(this.sources[index], point, { map, distance })
    return found.map((answer) => this._hydrateResult(answer, index))
  }

  _whereClause = whereClause
  _formatResults = sortAnswers

  /** Converts a response to a result, named as configured for its source. The response may also come from elsewhere. */
  _hydrateResult(answer: Answer, index?: SourceIndex, isSuggestion?: false): SearchResult
  _hydrateResult(answer: Answer, index: SourceIndex, isSuggestion: boolean): AnySuggestion
  _hydrateResult(answer: Answer, index?: SourceIndex, isSuggestion = false): AnySuggestion {
    const { map, zoomScale } = this
    const source = typeof index === 'number' ? this.sources[index] : undefined
    return toResult(answer, { map, source, zoomScale, isSuggestion })
  }

  async _featureLayerLoaded(layer: FeatureLayer): Promise<FeatureLayer> {
    if (layer.loadError) throw new Error('Layer failed to load.', { cause: layer.loadError })
    return whenLoaded(layer).catch((cause) => {
      throw new Error('Layer could not be loaded.', { cause })
    })
  }

  #indexesFor(index: SourceIndex): SourceIndex[] {
    return index === 'all' ? [...this.sources.keys()] : [index]
  }

  #sourceAt(index: SourceIndex): SearchSource {
    const source = index === 'all' ? undefined : this.sources[index]
    if (!source) throw new Error('Source is undefined')
    if (!source.locator && !source.featureLayer) throw new Error('Invalid source')
    return source
  }

  async #addLayersOf(map: CorvaneMap): Promise<void> {
    await mapLoaded(map)
    const layers = map.graphicsLayerIds.map((id) => map.getLayer(id) as FeatureLayer)
    const loaded = await askAll(
      layers.map((layer) => () => this._featureLayerLoaded(layer)),
      patience.results,
    )
    const added = loaded
      .filter((layer) => !(layer instanceof Error) && layer.type === 'Feature Layer')
      .map((layer) => ({
        featureLayer: layer as FeatureLayer,
        name: (layer as FeatureLayer).name,
        enableSuggestions: true,
      }))
    if (added.length) this.sources = [...this.sources, ...added]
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
    const turn = ++this.#turn
    const sourceIndex = this.#sourceIndexOf(result)
    const source = (sourceIndex === 'all' ? null : this.sources[sourceIndex]) ?? null
    const look = this.#lookOf(result, source)
    this._hideMenus()
    this.showLoading(false)

    const { geometry } = feature
    const { attributes, markup } = this.#describe(result)
    const layer = this.graphicsLayer ?? this.map?.graphics
    const label = this.labelGraphic ?? new Graphic()
    label.setGeometry(geometry).setAttributes(attributes).setSymbol(named(look.labelSymbol, result.name))
    setShown(label, layer, look.enableLabel)
    const highlight = this.highlightGraphic ?? new Graphic()
    highlight.markup = markup
    highlight.setGeometry(geometry).setAttributes(attributes)
    highlight.setSymbol(named(look.highlightSymbol, result.name))
    highlight.setInfoTemplate(look.enableInfoWindow ? look.infoTemplate! : null)
    setShown(highlight, layer, look.enableHighlight)
    // Set these last, so that watchers get complete graphics.
    this.highlightGraphic = highlight
    this.labelGraphic = label
    this.selectedResult = result

    void this.#present(result, look, () => turn === this.#turn)
    this.emit('select-result', { result, source, sourceIndex })
  }

  /** Opens the pop-up after the map has arrived, because its position depends on the room there. */
  async #present(result: SearchResult, look: Look, isWanted: () => boolean): Promise<void> {
    const { map, highlightGraphic: graphic } = this
    if (!map || !graphic) return
    const { extent, scale, feature } = result
    if (look.autoNavigate && extent)
      await (scale ? goTo(map, feature!, { scale }) : goTo(map, extent)).catch((error) => {
        if (isWanted()) console.error(error)
      })
    // Tell screen readers where the map went, and then repeat the current status: a source may have failed.
    if (look.autoNavigate && isWanted())
      this.say(`${result.name} ${this.attached('status').textContent}`.trim())
    if (look.enableInfoWindow && look.showInfoWindowOnSelect && isWanted()) await openPopupFor(map, [graphic])
  }

  /** The control's own settings, overridden by those of the result's source. */
  #lookOf({ feature }: SearchResult, source: SearchSource | null): Look {
    const own: Look = {
      highlightSymbol: defaultSymbol(feature!.geometry?.type, this.map?.getBasemap()),
      labelSymbol: this.labelSymbol,
      enableHighlight: this.enableHighlight,
      enableLabel: this.enableLabel,
      autoNavigate: this.autoNavigate,
      showInfoWindowOnSelect: this.showInfoWindowOnSelect,
      enableInfoWindow: this.enableInfoWindow,
      infoTemplate: source?.featureLayer?.infoTemplate ?? this.infoTemplate,
    }
    const names = Object.keys(own) as (keyof Look)[]
    const look = Object.assign(
      own,
      ...names.map((name) => source?.[name] != null && { [name]: source[name] }),
    )
    if (source?.featureLayer && look.infoTemplate !== this.infoTemplate)
      look.infoTemplate = asRecordOf(source.featureLayer, look.infoTemplate)
    return look
  }

  /** The active source's index if the result isn't from the last search. */
  #sourceIndexOf(result: SearchResult): SourceIndex {
    const found = Object.entries(this.searchResults ?? {}).find(([, list]) => list.includes(result))
    return found ? Number(found[0]) : this.activeSourceIndex
  }

  #describe(result: SearchResult): ReturnType<typeof popupAttributes> {
    const { _moreResultsId: id, searchResults: results, sources, theme } = this
    const limitOf = (source: SearchSource) => source.maxResults || this.maxResults
    return popupAttributes(result, { id, theme, results, sources, limitOf })
  }

  /** Any pop-up template can include the other results, so their clicks are handled here. */
  #pressInPopup(target: Element): void {
    const wish = pressed(target, this._moreResultsId)
    if (wish === 'switch') this.#switchCoordinates(this.selectedResult!)
    else if (wish) this.select(this.searchResults![wish.sourceIndex]![wish.index]!)
  }

  get _moreResultsId(): string {
    return `${this.id}_more_results`
  }

  /** Selects the result with its two coordinates swapped, which also replaces the original in the results. */
  #switchCoordinates(result: SearchResult): void {
    const other = switchedResult(result)
    if (!other) return
    for (const list of Object.values(this.searchResults ?? {})) {
      const place = list.indexOf(result)
      if (place >= 0) list[place] = other
    }
    this.select(other)
  }

  // Clearing

  clear(): void {
    this.stopSuggesting()
    this.#turn++
    this.clearGraphics()
    this.value = ''
    this.#picked = null
    this.searchResults = this.suggestResults = this.selectedResult = null
    this.changed()
    this.showSuggestions('', null)
    this._hideMenus()
    this.#closePopup()
    this.showLoading(false)
    this.emit('clear-search', {})
  }

  /** Removes the graphics of the selected result from the map. */
  clearGraphics(): void {
    for (const graphic of [this.highlightGraphic, this.labelGraphic]) if (graphic) setShown(graphic)
    this.highlightGraphic = this.labelGraphic = null
  }

  #closePopup(): void {
    this.map?.infoWindow?.hide()
  }
}

const labelColor = [181, 56, 46, 0.9]

function worldSource(): SearchSource {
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

async function mapLoaded(map: CorvaneMap | null): Promise<void> {
  if (map && !map.loaded) await new Promise((resolve) => map.once('load', resolve))
}

function around({ prefix = '', suffix = '' }: SearchSource, text: string): string {
  return prefix + text + suffix
}

/** A text symbol shows the result's name. */
function named(symbol: MapSymbol | null | undefined, name: string): MapSymbol | null {
  if (!(symbol instanceof TextSymbol)) return symbol ?? null
  return (symbolFromJson(symbol.toJson()) as TextSymbol).setText(name)
}

function setShown(graphic: Graphic, layer?: GraphicsLayer | null, isShown = false): void {
  const current = graphic.getLayer()
  if (isShown && !current) layer?.add(graphic)
  else if (!isShown) current?.remove(graphic)
}
