import FeaturelayerServiceBrowser from 'kesto/controls/FeaturelayerServiceBrowser'
import GeocodeServiceBrowser from 'kesto/controls/GeocodeServiceBrowser'
import GpServiceBrowser from 'kesto/controls/GpServiceBrowser'
import QueryableServiceBrowser from 'kesto/controls/QueryableServiceBrowser'
import type { Section } from '../controls'

const servicesUrl = `${location.origin}/server/rest/services`
const hostedUrl = `${location.origin}/demo/server/rest/services`

export default ((show) => {
  const size = { width: 320 }
  show('layers and tables', new FeaturelayerServiceBrowser({ url: servicesUrl, multiple: true }), size)
  show('line layers', new FeaturelayerServiceBrowser({ url: hostedUrl, types: ['polyline'] }), size)
  show('layers that support queries', new QueryableServiceBrowser({ url: servicesUrl }), size)
  show('geocoding services', new GeocodeServiceBrowser({ url: servicesUrl }), size)
  show('geoprocessing tasks', new GpServiceBrowser({ url: servicesUrl }), size)
  const slowUrl = servicesUrl.replace('/server', '/switch/late:3000/server')
  show('slow', new FeaturelayerServiceBrowser({ url: slowUrl }), size)
}) satisfies Section
