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

/** How a selected result is shown. A source's settings override the control's. */
export interface DisplayOptions {
  highlightSymbol?: MapSymbol | null
  labelSymbol?: MapSymbol | null
  enableHighlight?: boolean
  enableLabel?: boolean
  /** Whether the map moves to the result. */
  autoNavigate?: boolean
  showInfoWindowOnSelect?: boolean
  enableInfoWindow?: boolean
  infoTemplate?: InfoTemplate | null
}

/** A source to search: a geocoding service if it has a `locator`, or a layer's records if it has a `featureLayer`. */
export interface SearchSource extends DisplayOptions {
  name?: string
  placeholder?: string
  locator?: Locator | null
  featureLayer?: FeatureLayer | null
  outFields?: string[] | null
  /** A template for the names of results, such as "${STREET} ${NUMBER}", with fields of the record or the address. */
  searchTemplate?: string
  /** Added before and after the typed text. */
  prefix?: string
  suffix?: string
  useMapExtent?: boolean
  searchExtent?: Extent | null
  enableSuggestions?: boolean
  minCharacters?: number
  maxSuggestions?: number
  maxResults?: number
  zoomScale?: number

  /** For geocoding services: the field that takes a whole address. */
  singleLineFieldName?: string
  categories?: string[] | null
  countryCode?: string
  /** An older name of `countryCode`. */
  sourceCountry?: string
  /** Prefers results within `distance` meters of the map's center if the map is at `minScale` or closer. */
  localSearchOptions?: { minScale?: number; distance?: number } | null
  locationToAddressDistance?: number

  /** For layers: the fields to search, and the field that names a record. */
  searchFields?: string[] | null
  displayField?: string
  exactMatch?: boolean
  suggestionTemplate?: string
  suggestQueryParams?: Partial<Query> | null
  searchQueryParams?: Partial<Query> | null
}

export interface SearchResult {
  /** The result in the map's coordinates. Null if the response had no location. */
  feature: Graphic | null
  /** What the map shows for the result. */
  extent: Extent | null
  name: string
  /** The scale for showing a single point that has no extent of its own. */
  scale?: number
}

export type SourceIndex = number | 'all'

export type AnySuggestion = Suggestion | SearchResult

/** Lists by the index of their source, each in the order of the response. */
export type BySource<T> = Record<number, T[]>

/** What to search for: a text, or a location in one of several forms. */
export interface SearchRequest {
  index?: SourceIndex
  text?: string
  magicKey?: string | null
  geometry?: Geometry | null
  point?: Point
  /** Longitude and latitude. */
  latlon?: [longitude: number, latitude: number]
  /** The ID of a suggested record. */
  _objectId?: number | string
}

export interface SearchResponse<T = SearchResult> {
  activeSourceIndex: SourceIndex
  value: string
  numResults: number
  numErrors: number
  errors: Record<number, Error> | null
  results: BySource<T> | null
}
