import type GraphicsLayer from '../../layers/GraphicsLayer'
import type CorvaneMap from '../../map'
import type { DisplayOptions, SearchSource, SourceIndex } from './types'

export interface SearchOptions extends DisplayOptions {
  map?: CorvaneMap | null
  /** A CSS class for the root element and for the pop-up's content. */
  theme?: string
  visible?: boolean
  value?: string
  /** The placeholder while all sources are selected. */
  allPlaceholder?: string
  /** By default, the worldwide geocoding service. */
  sources?: SearchSource[]
  activeSourceIndex?: SourceIndex
  /** Milliseconds from the last keystroke to the request for suggestions. */
  suggestionDelay?: number
  enableSourcesMenu?: boolean
  enableSuggestionsMenu?: boolean
  enableSuggestions?: boolean
  /** Lets the box collapse to its button. */
  enableButtonMode?: boolean
  expanded?: boolean
  /** Whether a search selects its first result. */
  autoSelect?: boolean
  /** Whether to search the map's feature layers, too. */
  addLayersFromMap?: boolean
  /** The scale for showing a single point. If the map is already closer, its scale doesn't change. */
  zoomScale?: number
  /** The layer for the result's marker. By default, the map's own graphics. */
  graphicsLayer?: GraphicsLayer | null
  maxLength?: number
  /** Limits for each source. */
  maxResults?: number
  maxSuggestions?: number
  /** The radius in meters for finding the address of a location. */
  locationToAddressDistance?: number
  minCharacters?: number
  /** Whether all sources can be searched at once. */
  enableSearchingAll?: boolean
}

export const defaults = {
  map: null,
  theme: 'orluneSearch',
  visible: true,
  value: '',
  allPlaceholder: '',
  activeSourceIndex: 0,
  suggestionDelay: 150,
  enableSourcesMenu: true,
  enableSuggestionsMenu: true,
  enableSuggestions: true,
  enableInfoWindow: true,
  showInfoWindowOnSelect: true,
  enableHighlight: true,
  enableLabel: false,
  enableButtonMode: false,
  expanded: false,
  enableSearchingAll: true,
  addLayersFromMap: false,
  autoNavigate: true,
  autoSelect: true,
  zoomScale: 1000,
  graphicsLayer: null,
  maxLength: 128,
  maxResults: 6,
  maxSuggestions: 6,
  minCharacters: 1,
  locationToAddressDistance: 1500,
} satisfies SearchOptions
