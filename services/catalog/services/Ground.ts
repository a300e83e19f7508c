import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Ground',
  description: 'The world in greys without its towns, for maps that bring their own',
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['MapServer'],
  tiled: 'ground',
  closest: 12,
  layers: [],
}
export default service
