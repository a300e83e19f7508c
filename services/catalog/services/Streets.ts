import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Streets',
  description: 'The world down to the houses of the sample town, drawn by whoever shows it',
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['VectorTileServer'],
  layers: [],
}
export default service
