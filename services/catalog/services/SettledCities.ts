import cities from '../../database/tables/cities'
import source from '../source'
import { type Colour, classBreaks, labels, marker } from '../symbols'
import type { ServiceEntry } from '../types'

const edge: Colour = [255, 255, 255, 255]
const city = (size: number) => marker([176, 42, 48, 255], size, edge, 0.9)
const name = (size: number, weight = 'normal') =>
  labels('[NAME]', [70, 20, 26, 255], size, {
    placement: 'corvaneServerPointLabelPlacementCenterRight',
    weight,
  })

const service: ServiceEntry = {
  name: 'Settlement/Cities',
  description: 'Cities by their number of people, with their names',
  copyright: 'GeoNames',
  kinds: ['MapServer'],
  fullExtent: [-13_893_000, 2_802_000, -7_447_000, 6_343_000],
  maxRecordCount: 10_000,
  layers: [
    {
      id: 0,
      name: 'Number of People',
      ...source(cities),
      displayField: 'NAME',
      renderer: classBreaks('POPULATION', 0, [
        [100_000, 'Up to 100,000', city(3)],
        [500_000, '100,000 to 500,000', city(4.5)],
        [1_000_000, '500,000 to 1 million', city(7)],
        [50_000_000, 'More than 1 million', city(11)],
      ]),
      labelingInfo: [name(9, 'bold')],
    },
    {
      id: 1,
      name: 'Towns',
      description: 'What shows when one comes nearer',
      ...source(cities),
      displayField: 'NAME',
      minScale: 2_400_000,
      renderer: classBreaks('POPULATION', 0, [
        [20_000, 'Up to 20,000', marker([176, 42, 48, 200], 2, [0, 0, 0, 0], 0)],
        [100_000, '20,000 to 100,000', city(2.5)],
      ]),
      labelingInfo: [name(8.5)],
    },
  ],
}
export default service
