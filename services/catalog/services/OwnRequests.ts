import type { ServiceEntry } from '../types'
import requests from './CitizenRequests'

/** Who reported something may change it, and nobody else. */
const service: ServiceEntry = {
  ...requests,
  name: 'OwnRequests',
  description: 'Requests of citizens, each to be changed by whoever made it',
  ownRecords: true,
}
export default service
