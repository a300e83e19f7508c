import cities from '../../database/tables/cities'
import counties from '../../database/tables/counties'
import streets from '../../database/tables/streets'
import source from '../source'
import { type Color, classBreaks, fill, labels, line, marker, simple, uniqueValues } from '../symbols'
import type { ServiceEntry } from '../types'

const edge: Color = [255, 255, 255, 255]
const city = (size: number) => marker([176, 42, 48, 255], size, edge, 0.9)
const nameLabels = (size: number, weight = 'normal') =>
  labels('[NAME]', [70, 20, 26, 255], size, {
    placement: 'corvaneServerPointLabelPlacementCenterRight',
    weight,
  })
const streetLabels = (size: number, minScale: number) =>
  labels('[NAME]', [60, 70, 90, 255], size, {
    placement: 'corvaneServerLinePlacementAboveAlong',
    minScale,
  })

const service: ServiceEntry = {
  name: 'Settlement/Cities',
  description: 'Cities by population, with town names, borders and streets',
  copyright: 'GeoNames; U.S. Census Bureau',
  kinds: ['MapServer'],
  fullExtent: [-13_893_000, 2_802_000, -7_447_000, 6_343_000],
  maxRecordCount: 10_000,
  layers: [
    {
      id: 0,
      name: 'Population',
      ...source(cities),
      displayField: 'NAME',
      renderer: classBreaks('POPULATION', 0, [
        [100_000, 'Up to 100,000', city(3)],
        [500_000, '100,000 to 500,000', city(4.5)],
        [1_000_000, '500,000 to 1 million', city(7)],
        [50_000_000, 'More than 1 million', city(11)],
      ]),
      labelingInfo: [nameLabels(9, 'bold')],
    },
    {
      id: 1,
      name: 'Towns',
      description: 'Visible when you zoom in',
      ...source(cities),
      displayField: 'NAME',
      minScale: 2_400_000,
      renderer: classBreaks('POPULATION', 0, [
        [20_000, 'Up to 20,000', marker([176, 42, 48, 200], 2, [0, 0, 0, 0], 0)],
        [100_000, '20,000 to 100,000', city(2.5)],
      ]),
      labelingInfo: [nameLabels(8.5)],
    },
    {
      id: 2,
      name: 'Main Streets',
      ...source(streets),
      displayField: 'NAME',
      minScale: 150_000,
      renderer: uniqueValues('CLASS', [['arterial', 'Main street', line([250, 214, 130, 220], 3)]]),
      labelingInfo: [streetLabels(9, 40_000)],
    },
    {
      id: 3,
      name: 'Streets',
      description: 'Only available for the sample town',
      ...source(streets),
      displayField: 'NAME',
      minScale: 40_000,
      renderer: simple(line([255, 255, 255, 160], 1.5), 'Street'),
      labelingInfo: [streetLabels(8.5, 20_000)],
    },
    {
      id: 4,
      name: 'County Borders',
      ...source(counties),
      displayField: 'NAME',
      minScale: 2_400_000,
      renderer: simple(fill([0, 0, 0, 0], [80, 90, 110, 130], 0.75), 'Border'),
      labelingInfo: [labels('[NAME], [STATE_NAME]', [60, 80, 120, 255], 9.5, { minScale: 600_000 })],
    },
  ],
}
export default service
