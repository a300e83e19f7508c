import type { ServiceEntry } from '../types'
import { countiesLayer, statesLayer } from './UnitedStates'

const service: ServiceEntry = {
  name: 'Settlement/Land',
  description: 'Population density of the counties of the United States',
  copyright: 'U.S. Census Bureau; GeoNames',
  kinds: ['MapServer'],
  fullExtent: [-13_893_000, 2_802_000, -7_447_000, 6_343_000],
  maxRecordCount: 4000,
  layers: [
    statesLayer,
    {
      ...countiesLayer,
      id: 1,
      name: 'People per km²',
      fading: { from: 5_000_000, to: 40_000, transparency: 85 },
    },
  ],
}
export default service
