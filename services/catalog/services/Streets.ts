import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Streets',
  description: 'Vector basemap of the world, down to the houses of the sample town',
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['VectorTileServer'],
  layers: [],
}
export default service
