import cities from '../../database/tables/cities'
import states from '../../database/tables/states'
import source from '../source'
import { type Colour, classBreaks, fill, labels, marker, simple } from '../symbols'
import type { ServiceEntry } from '../types'
import { countiesLayer } from './UnitedStates'

const edge: Colour = [255, 255, 255, 255]
const city = (size: number) => marker([176, 42, 48, 255], size, edge, 0.9)

const service: ServiceEntry = {
  name: 'Settlement',
  description: 'Where people live in the United States: cities, states and counties',
  copyright: 'U.S. Census Bureau; GeoNames',
  kinds: ['MapServer'],
  maxRecordCount: 4000,
  layers: [
    {
      id: 0,
      name: 'Cities',
      description: 'Cities by their number of people',
      ...source(cities),
      displayField: 'NAME',
      renderer: classBreaks('POPULATION', 0, [
        [100_000, 'Up to 100,000', city(3)],
        [500_000, '100,000 to 500,000', city(4.5)],
        [1_000_000, '500,000 to 1 million', city(7)],
        [50_000_000, 'More than 1 million', city(11)],
      ]),
      labelingInfo: [
        labels('[NAME]', [70, 20, 26, 255], 9, {
          placement: 'corvaneServerPointLabelPlacementCenterRight',
          weight: 'bold',
        }),
      ],
    },
    {
      id: 1,
      name: 'States',
      ...source(states),
      displayField: 'NAME',
      renderer: simple(fill([0, 0, 0, 0], [80, 90, 110, 255], 1.2), 'State'),
    },
    { ...countiesLayer, id: 2 },
  ],
}
export default service
