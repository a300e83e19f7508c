import type { ServiceEntry } from '../types'
import requests from './CitizenRequests'

/** A letter box: what was thrown in stays as it is. Its time goes on with every request. */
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
