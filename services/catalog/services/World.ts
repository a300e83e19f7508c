import borders from '../../database/tables/borders'
import cities from '../../database/tables/cities'
import countries from '../../database/tables/countries'
import source from '../source'
import { type Color, classBreaks, fill, labels, line, marker, simple, uniqueValues } from '../symbols'
import type { ServiceEntry } from '../types'

const edge: Color = [255, 255, 255, 255]
const continent = (name: string, color: Color): [string, string, object] => [name, name, fill(color, edge)]
const town = (color: Color, size: number) => marker(color, size, [0, 0, 0, 0], 0)
const city = (color: Color, size: number) => marker(color, size, edge, 0.6)

const service: ServiceEntry = {
  name: 'World',
  description: 'Countries, borders and all towns with at least 1,000 people',
  copyright: 'Natural Earth; GeoNames',
  kinds: ['MapServer', 'FeatureServer'],
  maxRecordCount: 10_000,
  layers: [
    {
      id: 0,
      name: 'Cities',
      description: 'Towns by population',
      ...source(cities),
      displayField: 'NAME',
      renderer: classBreaks('POPULATION', 0, [
        [10_000, 'Up to 10,000', town([214, 120, 90, 200], 1.5)],
        [100_000, '10,000 to 100,000', town([200, 85, 65, 220], 2.5)],
        [1_000_000, '100,000 to 1 million', city([190, 55, 50, 235], 4.5)],
        [5_000_000, '1 to 5 million', city([150, 25, 45, 245], 7.5)],
        [50_000_000, 'More than 5 million', city([95, 10, 45, 250], 12)],
      ]),
      labelingInfo: [
        labels('[NAME]', [60, 30, 30, 255], 9, {
          placement: 'corvaneServerPointLabelPlacementAboveRight',
          minScale: 2_500_000,
        }),
      ],
    },
    {
      id: 1,
      name: 'Borders',
      description: 'Borders between countries',
      ...source(borders),
      displayField: 'NAME',
      renderer: simple(line([130, 110, 150, 255], 1, 'corvaneSLSDash'), 'Border'),
    },
    {
      id: 2,
      name: 'Countries',
      description: 'Countries by continent',
      ...source(countries),
      displayField: 'NAME',
      renderer: uniqueValues(
        'CONTINENT',
        [
          continent('Africa', [244, 202, 120, 255]),
          continent('Antarctica', [225, 232, 238, 255]),
          continent('Asia', [235, 170, 140, 255]),
          continent('Europe', [150, 190, 215, 255]),
          continent('North America', [165, 205, 160, 255]),
          continent('Oceania', [195, 175, 215, 255]),
          continent('South America', [215, 215, 130, 255]),
        ],
        fill([215, 215, 215, 255], edge),
      ),
      labelingInfo: [labels('[NAME]', [70, 70, 80, 255], 9, { minScale: 50_000_000 })],
    },
  ],
}
export default service
