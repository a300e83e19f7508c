import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Light',
  description: 'A light base map of the world',
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['MapServer'],
  tiled: 'light',
  layers: [],
}
export default service
