import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Grey',
  description: 'A map of the world in greys, for coloured data',
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['MapServer'],
  tiled: 'grey',
  layers: [],
}
export default service
