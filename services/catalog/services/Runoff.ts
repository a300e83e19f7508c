import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Runoff',
  description: 'Direction and speed of rainwater runoff in the sample town',
  copyright: 'Fictional data',
  kinds: ['ImageServer'],
  raster: 'runoff',
  layers: [],
}
export default service
