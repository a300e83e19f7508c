import config from '../config'

const path = '/server/rest/services/World/GeocodeServer'
const online = /^(https?:)?\/\/geocode[^/]{0,3}\.orlune\.com\/orlune\/rest\/services\/World\/GeocodeServer/i

/** The geocoding service for the whole world: what it can do is known without asking. */
const worldGeocoder = {
  description: {
    singleLineAddressField: { name: 'SingleLine' },
    capabilities: 'Geocode,ReverseGeocode,Suggest',
  },

  /** The one that this deployment uses. */
  get url(): string {
    return config.defaults.geocodeService || `${location.origin}${path}`
  },

  /** Whether an address is the service's, here or online. */
  isAt(url: string): boolean {
    return online.test(url) || bare(url) === bare(worldGeocoder.url)
  },
}

export default worldGeocoder

/** Without what doesn't tell services apart. */
function bare(url: string): string {
  const { host, pathname } = URL.parse(url, location.href) ?? {}
  return `${host}${pathname?.replace(/\/+$/, '')}`
}
