export interface DirectionsConfig extends Record<string, unknown> {
  /** The URL of a route layer. By default, the portal's is used. */
  routeTaskUrl?: string
  /** The URL of a routing utilities service, which provides the travel modes. */
  travelModesUrl?: string
  trafficLayerUrl?: string
  routeOptions?: {
    directionsLanguage?: string
    directionsLengthUnits?: string
    directionsOutputType?: string
    impedanceAttribute?: string
  }
  geocoderOptions?: {
    autoComplete?: boolean
    maxLocations?: number
    minCharacters?: number
    /** Milliseconds. */
    searchDelay?: number
    /** Only the first one is used. If it has no URL, the portal's geocoder is used. */
    geocoders?: { url?: string; placeholder?: string }[]
  }
}
