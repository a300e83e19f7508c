import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Ground',
  description: 'The world in greys without the names of its towns, for maps that bring their own',
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['MapServer'],
  tiled: 'ground',
  closest: 17,
  layers: [],
}
export default service
