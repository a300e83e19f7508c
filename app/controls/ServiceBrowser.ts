import FeaturelayerServiceBrowser from 'kesto/controls/FeaturelayerServiceBrowser'
import GeocodeServiceBrowser from 'kesto/controls/GeocodeServiceBrowser'
import GpServiceBrowser from 'kesto/controls/GpServiceBrowser'
import QueryableServiceBrowser from 'kesto/controls/QueryableServiceBrowser'
import type { Section } from '../controls'

const own = `${location.origin}/server/rest/services`
const hosted = `${location.origin}/demo/server/rest/services`

export default ((show) => {
  const room = { width: 320 }
  show('layers and tables', new FeaturelayerServiceBrowser({ url: own, multiple: true }), room)
  show('line layers', new FeaturelayerServiceBrowser({ url: hosted, types: ['polyline'] }), room)
  show('layers that support queries', new QueryableServiceBrowser({ url: own }), room)
  show('geocoding services', new GeocodeServiceBrowser({ url: own }), room)
  show('geoprocessing tasks', new GpServiceBrowser({ url: own }), room)
  const late = own.replace('/server', '/switch/late:3000/server')
  show('slow', new FeaturelayerServiceBrowser({ url: late }), room)
}) satisfies Section
