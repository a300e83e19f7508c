import states from '../../database/tables/states'
import source from '../source'
import { fill, simple } from '../symbols'
import type { ServiceEntry } from '../types'
import { countiesLayer } from './UnitedStates'

const service: ServiceEntry = {
  name: 'Settlement/Land',
  description: 'How densely the counties of the United States are settled',
  copyright: 'U.S. Census Bureau; GeoNames',
  kinds: ['MapServer'],
  fullExtent: [-13_893_000, 2_802_000, -7_447_000, 6_343_000],
  maxRecordCount: 4000,
  layers: [
    {
      id: 0,
      name: 'States',
      ...source(states),
      displayField: 'NAME',
      renderer: simple(fill([0, 0, 0, 0], [80, 90, 110, 255], 1.2), 'State'),
    },
    { ...countiesLayer, id: 1, name: 'People per km²' },
  ],
}
export default service
