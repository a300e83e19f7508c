import type Extent from '../../geometry/Extent'
import type Geometry from '../../geometry/Geometry'
import type Point from '../../geometry/Point'
import type Graphic from '../../graphic'
import type InfoTemplate from '../../InfoTemplate'
import type FeatureLayer from '../../layers/FeatureLayer'
import type MapSymbol from '../../symbols/MapSymbol'
import type Locator from '../../tasks/locator'
import type { Suggestion } from '../../tasks/locator'
import type Query from '../../tasks/query'

/** How a chosen result is shown. A source's own settings go before the control's. */
export interface Look {
  highlightSymbol?: MapSymbol | null
  labelSymbol?: MapSymbol | null
  enableHighlight?: boolean
  enableLabel?: boolean
  /** Whether the map goes to the result. */
  autoNavigate?: boolean
  showInfoWindowOnSelect?: boolean
  enableInfoWindow?: boolean
  infoTemplate?: InfoTemplate | null
}

/** Somewhere to search: a geocoding service if it has a `locator`, the records of a layer if it has a `featureLayer`. */
export interface SearchSource extends Look {
  name?: string
  placeholder?: string
  locator?: Locator | null
  featureLayer?: FeatureLayer | null
  outFields?: string[] | null
  /** Names results, as "${STREET} ${NUMBER}": by a record's fields or by those of an address. */
  searchTemplate?: string
  /** Put around what was typed. */
  prefix?: string
  suffix?: string
  useMapExtent?: boolean
  searchExtent?: Extent | null
  enableSuggestions?: boolean
  minCharacters?: number
  maxSuggestions?: number
  maxResults?: number
  zoomScale?: number

  /** Of a geocoding service: the field that takes a whole address. */
  singleLineFieldName?: string
  categories?: string[] | null
  countryCode?: string
  /** An older name of `countryCode`. */
  sourceCountry?: string
  /** Prefers what lies within `distance` metres of the map's middle, from the scale `minScale` on. */
  localSearchOptions?: { minScale?: number; distance?: number } | null
  locationToAddressDistance?: number

  /** Of a layer: the fields that are searched, and the one that names a record. */
  searchFields?: string[] | null
  displayField?: string
  exactMatch?: boolean
  suggestionTemplate?: string
  suggestQueryParams?: Partial<Query> | null
  searchQueryParams?: Partial<Query> | null
}

export interface SearchResult {
  /** In the map's coordinates; none when the answer had no place. */
  feature: Graphic | null
  /** What the map shows of it. */
  extent: Extent | null
  name: string
  /** Of a single place that has no extent of its own: the scale to see it at. */
  scale?: number
}

/** Or "all" for every source. */
export type SourceIndex = number | 'all'

export type AnySuggestion = Suggestion | SearchResult

/** By the index of their source, each list in the order in which the source answered. */
export type BySource<T> = Record<number, T[]>

/** What is searched: a text, or a place in one of its forms. */
export interface SearchRequest {
  index?: SourceIndex
  text?: string
  magicKey?: string | null
  geometry?: Geometry | null
  point?: Point
  /** Longitude and latitude. */
  latlon?: [longitude: number, latitude: number]
  /** Of a record that was suggested. */
  _objectId?: number | string
}

export interface SearchAnswer<T = SearchResult> {
  activeSourceIndex: SourceIndex
  value: string
  numResults: number
  numErrors: number
  errors: Record<number, Error> | null
  results: BySource<T> | null
}
