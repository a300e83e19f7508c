import type GraphicsLayer from '../../layers/GraphicsLayer'
import type CorvaneMap from '../../map'
import type { Look, SearchSource, SourceIndex } from './types'

export interface SearchOptions extends Look {
  map?: CorvaneMap | null
  /** A style class of the root element, and of what the pop-up tells of a result. */
  theme?: string
  visible?: boolean
  value?: string
  /** What the empty box says while all sources are searched. */
  allPlaceholder?: string
  /** Without any, the world's geocoding service. */
  sources?: SearchSource[]
  activeSourceIndex?: SourceIndex
  /** Milliseconds after the last key until suggestions are asked for. */
  suggestionDelay?: number
  enableSourcesMenu?: boolean
  enableSuggestionsMenu?: boolean
  enableSuggestions?: boolean
  /** The box folds up to its button. */
  enableButtonMode?: boolean
  expanded?: boolean
  /** Whether the first result of a search is chosen at once. */
  autoSelect?: boolean
  /** Whether the map's layers of features are searched, too. */
  addLayersFromMap?: boolean
  /** The scale at which a single place shows; a map that is closer already stays so. */
  zoomScale?: number
  /** Where results are marked; else on the map's own graphics. */
  graphicsLayer?: GraphicsLayer | null
  maxLength?: number
  /** Of each source. */
  maxResults?: number
  maxSuggestions?: number
  /** Metres around a place in which its address is looked for. */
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
