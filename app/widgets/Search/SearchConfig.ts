type Source = {
  url: string
  name?: string
  /** Shown in the empty search box while only this source is searched. */
  placeholder?: string
  /** The scale at which to show a single point. */
  zoomScale?: number
  maxSuggestions?: number
  maxResults?: number
  searchInCurrentMapExtent?: boolean
}

/** A geocoding service. */
export type LocatorSource = Source & {
  type: 'locator'
  /** The field that accepts a complete address. */
  singleLineFieldName?: string
  countryCode?: string
}

/** The records of a layer. */
export type LayerSource = Source & {
  type: 'query'
  /** The ID in the map's layer model, or null if the layer was selected by its URL. */
  layerId?: string | null
  /** If empty, all fields with readable values are searched. */
  searchFields?: string[]
  displayField?: string
  exactMatch?: boolean
}

export type ConfiguredSource = LocatorSource | LayerSource

export interface SearchConfig extends Record<string, unknown> {
  /** In the order in which they are listed and searched. If empty, those of the web map and the portal are used. */
  sources?: ConfiguredSource[]
  /** Shown in the empty search box while all sources are searched. */
  allPlaceholder?: string
  /** Whether the selected result is highlighted on the map and shows a pop-up. */
  showInfoWindowOnSelect?: boolean
  /** Set when older settings are upgraded. The web map's search layers are then added before the sources. */
  upgradeFromGeocoder?: boolean
}

/** Used if a source leaves a setting out or sets it to 0. */
export const defaults = { zoomScale: 50_000, maxSuggestions: 6, maxResults: 6 }
