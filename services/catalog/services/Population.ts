import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Population',
  description: 'People per square kilometer, estimated from the towns of the world',
  copyright: 'GeoNames',
  kinds: ['ImageServer'],
  raster: 'population',
  layers: [],
}
export default service
