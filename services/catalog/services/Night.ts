import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Night',
  description: "The lights of the world's towns at night",
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['MapServer'],
  tiled: 'night',
  layers: [],
}
export default service
