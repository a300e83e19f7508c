import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Parchment',
  description: 'The world as an old map shows it',
  copyright: 'Natural Earth; GeoNames; U.S. Census Bureau',
  kinds: ['MapServer'],
  tiled: 'parchment',
  layers: [],
}
export default service
