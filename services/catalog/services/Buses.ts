import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Buses',
  description: 'Where the buses of a made-up town are this second',
  copyright: 'Made-up records',
  kinds: ['StreamServer'],
  stream: 'buses',
  layers: [],
}
export default service
