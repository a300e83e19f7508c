import type { ServiceEntry } from '../types'
import requests from './CitizenRequests'

/** Like a mailbox: requests can be added, but not changed. Each one extends the layer's time range. */
const service: ServiceEntry = {
  ...requests,
  name: 'NewRequests',
  description: 'Citizen requests that can be added but not changed',
  rights: ['Create'],
  layers: requests.layers.map((layer) =>
    layer.id ? layer : { ...layer, timeInfo: { startTimeField: 'REPORTED' } },
  ),
}
export default service
