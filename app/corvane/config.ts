import type GeometryService from './tasks/GeometryService'

export interface ProxyRule {
  /** Addresses that begin so, whatever their scheme, go through `proxyUrl`. */
  urlPrefix: string
  proxyUrl: string
}

/** A server that may be asked across origins; with `withCredentials`, along with the browser's own credentials. */
export type CorsEnabledServer = string | { host: string; withCredentials?: boolean }

export interface RequestDefaults {
  /** Milliseconds that a request may take when it doesn't say itself. */
  timeout: number
  alwaysUseProxy: boolean
  proxyUrl: string
  proxyRules: ProxyRule[]
  corsEnabledServers: CorsEnabledServer[]
  /** Characters; a longer address is sent as a form. */
  postLength: number
}

/** What holds for the whole page until somebody changes it. */
const config = {
  defaults: {
    io: {
      timeout: 60000,
      alwaysUseProxy: false,
      proxyUrl: '',
      proxyRules: [],
      corsEnabledServers: [],
      postLength: 2000,
    } as RequestDefaults,
    /** How long a map that is moved by the application is on its way, in milliseconds. */
    map: {
      panDuration: 250,
      zoomDuration: 250,
      /** When the page has all that it shows at first; maps fetch nothing in advance before. */
      pageReady: undefined as Promise<unknown> | undefined,
    },
    geometryService: undefined as GeometryService | undefined,
    /** What turns GeoRSS feeds into features; the portal's own service if nothing is named. */
    geoRSSService: '',
    /** What draws legends for map services before version 10.1, which have none of their own; none by default. */
    legendService: '',
    /** What finds places for a search without sources; the page's own server if nothing is named. */
    geocodeService: '',
    /** What finds ways for directions that name no service; the page's own server if nothing is named. */
    routeService: '',
    /** What prints the map of directions that name no service; the page's own server if nothing is named. */
    printService: '',
    /** The map service that shows the traffic of those ways; the page's own server if nothing is named. */
    trafficService: '',
    /** Where the street map lies that overviews show for vector tiles; the page's own host if none is named. */
    streetMapHost: '',
    /** The host of the Bing Maps REST service; the page's own if none is named. */
    bingMapsHost: '',
  },
}

export default config
