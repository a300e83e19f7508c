import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Cars',
  description: 'Live locations and speeds of a thousand cars in the sample town',
  copyright: 'Fictional data',
  kinds: ['StreamServer'],
  stream: 'cars',
  layers: [],
}
export default service
