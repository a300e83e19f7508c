import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Heights',
  description: 'Elevation of the ground and roofs in the sample town',
  copyright: 'Fictional data',
  kinds: ['ImageServer'],
  raster: 'heights',
  layers: [],
}
export default service
