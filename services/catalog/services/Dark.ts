import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Dark',
  description: 'A dark base map of the world',
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['MapServer'],
  tiled: 'dark',
  layers: [],
}
export default service
