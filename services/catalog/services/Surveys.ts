import streets from '../../database/tables/streets'
import trees from '../../database/tables/trees'
import source from '../source'
import { line, marker, simple } from '../symbols'
import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Surveys',
  description: 'Two surveys, one of which has lost its data',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  layers: [
    {
      id: 0,
      name: 'Noise measurements',
      ...source(trees),
      displayField: 'SPECIES',
      renderer: simple(marker([120, 120, 120, 255], 6)),
      broken: true,
    },
    {
      id: 1,
      name: 'Pavement condition',
      ...source(streets),
      displayField: 'NAME',
      renderer: simple(line([110, 80, 60, 255], 2), 'Street'),
    },
  ],
}
export default service
