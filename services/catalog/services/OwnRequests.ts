import type { ServiceEntry } from '../types'
import requests from './CitizenRequests'

/** Who reported something may change it, and nobody else. */
const service: ServiceEntry = {
  ...requests,
  name: 'OwnRequests',
  description: 'Citizen requests that only their creators can change',
  ownRecords: true,
}
export default service
