import type { ServiceEntry } from '../types'
import requests from './CitizenRequests'

/** Only the person who reported something can change it. */
const service: ServiceEntry = {
  ...requests,
  name: 'OwnRequests',
  description: 'Citizen requests that only their creators can change',
  ownRecords: true,
}
export default service
