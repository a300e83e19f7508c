import hydrants from '../../database/tables/hydrants'
import waterMains from '../../database/tables/water_mains'
import source from '../source'
import { classBreaks, line, marker, simple } from '../symbols'
import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Utilities/WaterNetwork',
  description: 'Water mains and hydrants, for signed-in users only',
  copyright: 'Fictional data',
  secured: true,
  kinds: ['MapServer', 'FeatureServer'],
  layers: [
    {
      id: 0,
      name: 'Hydrants',
      ...source(hydrants),
      displayField: 'HYDRANT_NO',
      renderer: simple(marker([200, 40, 40, 255], 6), 'Hydrant'),
    },
    {
      id: 1,
      name: 'Water mains',
      ...source(waterMains),
      displayField: 'STREET',
      renderer: classBreaks('DIAMETER_MM', 0, [
        [150, 'Up to 150 mm', line([120, 170, 220, 255], 1)],
        [300, '150 to 300 mm', line([60, 120, 190, 255], 2)],
        [1000, 'More than 300 mm', line([20, 60, 130, 255], 4)],
      ]),
    },
  ],
}
export default service
