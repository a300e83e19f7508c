import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Buses',
  description: 'Live locations of the buses in the sample town',
  copyright: 'Fictional data',
  kinds: ['StreamServer'],
  stream: 'buses',
  layers: [],
}
export default service
