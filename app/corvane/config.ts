import type GeometryService from './tasks/GeometryService'

export interface ProxyRule {
  /** URLs that start with this, with any scheme, go through `proxyUrl`. */
  urlPrefix: string
  proxyUrl: string
}

/** A server that accepts cross-origin requests. `withCredentials` includes the browser's own credentials. */
export type CorsEnabledServer = string | { host: string; withCredentials?: boolean }

export interface RequestDefaults {
  /** Milliseconds, for requests without their own timeout. */
  timeout: number
  alwaysUseProxy: boolean
  proxyUrl: string
  proxyRules: ProxyRule[]
  corsEnabledServers: CorsEnabledServer[]
  /** Parameters with more characters than this are sent as a form. */
  postLength: number
}

/** Settings for the whole page, which the application can change. */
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
    /** Milliseconds that the map takes to move when code moves it. */
    map: {
      panDuration: 250,
      zoomDuration: 250,
      /** Resolves when the page shows everything that it starts with. Maps don't prefetch anything before that. */
      pageReady: undefined as Promise<unknown> | undefined,
    },
    geometryService: undefined as GeometryService | undefined,
    /** Converts GeoRSS feeds to features. By default, the portal's own service. */
    geoRSSService: '',
    /** Creates legends for map services before version 10.1, which don't provide any. There is no default. */
    legendService: '',
    /** Finds locations for searches without sources. By default, a service on the page's own server. */
    geocodeService: '',
    /** The route service for directions that don't specify one. By default, one on the page's own server. */
    routeService: '',
    /** The print service for directions that don't specify one. By default, one on the page's own server. */
    printService: '',
    /** The map service that shows traffic with the directions. By default, one on the page's own server. */
    trafficService: '',
    /** The host of the street map that overview maps show for vector tiles. By default, the page's own. */
    streetMapHost: '',
    /** The host of the Bing Maps REST service. By default, the page's own. */
    bingMapsHost: '',
  },
}

export default config
