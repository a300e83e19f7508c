import PopupTemplate from 'corvane/controls/PopupTemplate'
import SearchControl, {
  type SearchEvents,
  type SearchOptions,
  type SearchSource,
} from 'corvane/controls/Search'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry, WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import Locator from 'corvane/tasks/locator'
import worldGeocoder from 'corvane/tasks/worldGeocoder'
import { urlToObject } from 'corvane/urlUtils'
import Evented from 'toolkit/Evented'
import { listen } from 'toolkit/Handle'
import { reopened } from '../reopenPage'

export interface Geocoder {
  url?: string
  name?: string
  placeholder?: string
  singleLineFieldName?: string
}

export interface SearchConfig {
  map: CorvaneMap
  domNode: HTMLElement
  geocoders: Geocoder[]
  /** If set, the world geocoder searches in the map's current extent. */
  searchExtent?: unknown
  searchOptions?: SearchOptions
}

interface Events {
  'search-loaded': object
  'search-results': object
  'clear-search': object
  'select-result': SearchEvents['select-result']
}

/** A web map's own search settings. */
interface WebMapSearch {
  enabled?: boolean
  hintText?: string
  layers?: { id: string; subLayer?: number | null; field: { name: string; exactMatch?: boolean } }[]
}

/** Finds places with the portal's geocoders, and in the layers that the web map allows users to search. */
export default class PlaceSearch extends Evented<Events> {
  search!: SearchControl
  /** Whether the user has typed since the last place was selected. If not, suggestions are late and ignored. */
  #isTyping = false
  #pendingText = ''

  constructor(private config: SearchConfig) {
    super()
  }

  startup(): void {
    const { map, domNode, searchOptions } = this.config
    const search = new SearchControl(
      {
        map,
        addLayersFromMap: false,
        autoNavigate: false,
        minCharacters: 0,
        ...searchOptions,
        sources: [...this.createGeocoderSources(), ...createLayerSources(map)],
      },
      domNode,
    )
    this.search = search
    search.domNode.classList.add('searchControl')
    // If there is nothing to search in, users can only click the map.
    search.visible = search.sources.length > 0
    listen(search.inputNode, 'input', () => {
      this.#isTyping = true
    })
    search.on('load', (event) => this.onLoad(event))
    search.on('select-result', (event) => {
      this.#isTyping = false
      // Show the name of the place, because it may not be the one that was typed.
      search.value = event.result.name
      this.emit('select-result', event)
    })
    search.on('clear-search', (event) => this.emit('clear-search', event))
    search.on('search-results', (event) => this.emit('search-results', event))
    search.on('suggest-results', (event) => {
      if (this.#isTyping) this.emit('search-results', event)
    })
    search.startup()
  }

  /** Call this when the user has selected a place in another way. It cancels the search. */
  clear(): void {
    this.#isTyping = false
    this.search.clear()
  }

  /** Cancels the search, but keeps its text for the next time. */
  stop(): void {
    const { value } = this.search
    this.clear()
    this.search.value = value
  }

  destroy(): void {
    this.search?.destroy()
  }

  /** Searches for the text in the page's URL, but only once. */
  searchFromUrl(): void {
    if (this.#pendingText) void this.search.search()
    this.#pendingText = ''
  }

  private onLoad(event: object): void {
    // When the page is reopened, the map keeps the view that the user left.
    if (!reopened?.who)
      this.#pendingText = urlToObject(location.href.replace(/#.*$/, '')).query?.['find'] ?? ''
    if (this.#pendingText) this.search.value = this.#pendingText
    this.emit('search-loaded', event)
  }

  private createGeocoderSources(): SearchSource[] {
    const { geocoders, searchExtent, map } = this.config
    return geocoders.flatMap((geocoder): SearchSource[] => {
      const { url, singleLineFieldName } = geocoder
      if (!url) return []
      const locator = new Locator(url)
      if (!worldGeocoder.matchesUrl(url)) return singleLineFieldName ? [{ ...geocoder, locator }] : []
      const name = geocoder.name || 'Corvane World Geocoder'
      return [
        {
          ...geocoder,
          locator,
          name,
          placeholder: geocoder.placeholder || name,
          singleLineFieldName: 'SingleLine',
          ...(!!searchExtent && {
            searchExtent: map.extent,
            localSearchOptions: { minScale: 300_000, distance: 50_000 },
          }),
        },
      ]
    })
  }
}

function createLayerSources({ itemInfo }: CorvaneMap): SearchSource[] {
  const webMap = itemInfo?.itemData as WebMapJSON | undefined
  const properties = webMap?.applicationProperties as { viewing?: { search?: WebMapSearch } } | undefined
  const { enabled, hintText, layers = [] } = properties?.viewing?.search ?? {}
  if (!enabled) return []
  return layers.flatMap(({ id, subLayer, field }) => {
    const entry = webMap!.operationalLayers?.find((layer) => layer.id === id)
    if (!entry?.url || !entry.layerObject) return []
    const { name, url, popupInfo, layerDefinition } =
      subLayer == null ? describeLayer(entry) : describeSublayer(entry, subLayer)
    const featureLayer = new FeatureLayer(url, {
      outFields: ['*'],
      definitionExpression: layerDefinition?.definitionExpression,
      infoTemplate: popupInfo ? new PopupTemplate(popupInfo) : null,
    })
    return {
      featureLayer,
      name,
      placeholder: hintText,
      outFields: ['*'],
      exactMatch: !!field.exactMatch,
      displayField: field.name,
      searchFields: [field.name],
    }
  })
}

function describeLayer({ url, title, name, popupInfo, layerDefinition }: OperationalLayerEntry) {
  return { url: url!, name: title || name || '', popupInfo, layerDefinition }
}

function describeSublayer(entry: OperationalLayerEntry, id: number) {
  const { layerInfos = [] } = entry.layerObject as { layerInfos?: { id: number; name: string }[] }
  const settings = entry.layers?.find((layer) => layer.id === Number(id))
  const sublayerName = layerInfos.find((layer) => layer.id === Number(id))?.name
  return {
    name: [describeLayer(entry).name, sublayerName].filter(Boolean).join(' - '),
    url: `${entry.url!.replace(/\/+$/, '')}/${id}`,
    popupInfo: settings?.popupInfo,
    layerDefinition: settings?.layerDefinition,
  }
}
