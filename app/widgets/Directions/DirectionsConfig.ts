export interface DirectionsConfig extends Record<string, unknown> {
  /** The address of a route layer; without it the portal's. */
  routeTaskUrl?: string
  /** A routing utilities service that knows the travel modes. */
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
    /** Only the first counts; without its address the portal's. */
    geocoders?: { url?: string; placeholder?: string }[]
  }
}
