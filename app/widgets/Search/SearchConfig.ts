type Source = {
  url: string
  name?: string
  /** What the empty box says while the source is searched. */
  placeholder?: string
  /** The scale to see a single place at. */
  zoomScale?: number
  maxSuggestions?: number
  maxResults?: number
  searchInCurrentMapExtent?: boolean
}

/** A geocoding service. */
export type LocatorSource = Source & {
  type: 'locator'
  /** The field that takes a whole address. */
  singleLineFieldName?: string
  countryCode?: string
}

/** The records of a layer. */
export type LayerSource = Source & {
  type: 'query'
  /** Of its entry in the map's layer model; none for a layer that was found by its address. */
  layerId?: string | null
  /** Without any, all that can be read are searched. */
  searchFields?: string[]
  displayField?: string
  exactMatch?: boolean
}

export type ConfiguredSource = LocatorSource | LayerSource

export interface SearchConfig extends Record<string, unknown> {
  /** In the order in which they are listed and searched; without any, those of the web map and the portal. */
  sources?: ConfiguredSource[]
  /** What the empty box says while all sources are searched. */
  allPlaceholder?: string
  /** Whether a chosen result is marked on the map, with a pop-up. */
  showInfoWindowOnSelect?: boolean
  /** Comes from older settings, which the web map's own layers go before. */
  upgradeFromGeocoder?: boolean
}

/** Hold where a source says nothing, or 0. */
export const defaults = { zoomScale: 50_000, maxSuggestions: 6, maxResults: 6 }
