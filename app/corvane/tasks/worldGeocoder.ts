import config from '../config'
import { isSameAddress } from '../urlUtils'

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
    return online.test(url) || isSameAddress(url, worldGeocoder.url)
  },
}

export default worldGeocoder
