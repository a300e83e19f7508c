import config from '../config'
import { isSameUrl } from '../urlUtils'

const path = '/server/rest/services/World/GeocodeServer'
const onlineUrl =
  /^(https?:)?\/\/geocode[^/]{0,3}\.orlune\.com\/orlune\/rest\/services\/World\/GeocodeServer/i

/** The geocoding service for the whole world. Its capabilities are known without a request. */
const worldGeocoder = {
  description: {
    singleLineAddressField: { name: 'SingleLine' },
    capabilities: 'Geocode,ReverseGeocode,Suggest',
  },

  /** The URL of the service that this deployment uses. */
  get url(): string {
    return config.defaults.geocodeService || `${location.origin}${path}`
  },

  /** Whether a URL is that of the service, here or online. */
  matchesUrl(url: string): boolean {
    return onlineUrl.test(url) || isSameUrl(url, worldGeocoder.url)
  },
}

export default worldGeocoder
