import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'SnowPloughs',
  description: 'Live locations and tasks of the snowplows in the sample town',
  copyright: 'Fictional data',
  kinds: ['StreamServer'],
  stream: 'ploughs',
  layers: [],
}
export default service
