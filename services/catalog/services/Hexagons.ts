import hexagons from '../../database/tables/hexagons'
import source from '../source'
import { type Color, classBreaks, fill } from '../symbols'
import type { ServiceEntry } from '../types'

const cell = (color: Color) => fill(color, [255, 255, 255, 160], 0.4)

const service: ServiceEntry = {
  name: 'Hexagons',
  description: 'Hexagons of 4,200 km² across the United States, with their towns and population',
  copyright: 'GeoNames',
  kinds: ['MapServer', 'FeatureServer'],
  maxRecordCount: 4000,
  layers: [
    {
      id: 0,
      name: 'Hexagons',
      ...source(hexagons),
      displayField: 'CELL',
      renderer: classBreaks('TOWN_POPULATION', 0, [
        [10_000, 'Up to 10,000', cell([254, 240, 217, 255])],
        [50_000, '10,000 to 50,000', cell([253, 204, 138, 255])],
        [250_000, '50,000 to 250,000', cell([252, 141, 89, 255])],
        [1_000_000, '250,000 to 1 million', cell([227, 74, 51, 255])],
        [50_000_000, 'More than 1 million', cell([179, 0, 0, 255])],
      ]),
    },
  ],
}
export default service
