import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Countries',
  description: 'The countries of the world in colours',
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['MapServer'],
  tiled: 'countries',
  layers: [],
}
export default service
