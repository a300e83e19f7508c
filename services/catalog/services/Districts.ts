import budgets from '../../database/tables/budgets'
import districts from '../../database/tables/districts'
import meetings from '../../database/tables/meetings'
import votes from '../../database/tables/votes'
import { toMany, toOne } from '../relationships'
import source from '../source'
import { fill, labels, marker, simple } from '../symbols'
import type { ServiceEntry } from '../types'

const toDistrict = (id: number) => toOne(id, 'District', 0, 'DISTRICT_NO')

const service: ServiceEntry = {
  name: 'Districts',
  description:
    'The districts of the sample town, with their budgets, election results and council members’ meeting places',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  layers: [
    {
      id: 0,
      name: 'Districts',
      ...source(districts),
      displayField: 'NAME',
      renderer: simple(fill([60, 110, 160, 30], [50, 85, 125, 255], 1.5), 'District'),
      labelingInfo: [
        labels('[NAME]', [40, 65, 95, 255], 10, {
          placement: 'corvaneServerPolygonPlacementAlwaysHorizontal',
        }),
      ],
      relationships: [
        toMany(0, 'Budgets', 1, 'DISTRICT_NO'),
        toMany(1, 'Votes', 2, 'DISTRICT_NO'),
        toMany(2, 'Meeting places', 3, 'DISTRICT_NO'),
      ],
    },
    { id: 1, name: 'Budgets', ...source(budgets), displayField: 'YEAR', relationships: [toDistrict(0)] },
    { id: 2, name: 'Votes', ...source(votes), displayField: 'LIST', relationships: [toDistrict(1)] },
    {
      id: 3,
      name: 'Meeting places',
      ...source(meetings),
      displayField: 'PLACE',
      hasAttachments: true,
      renderer: simple(marker([125, 60, 130, 255], 12, [255, 255, 255, 255], 1.5), 'Meeting place'),
      relationships: [toDistrict(2)],
    },
  ],
}
export default service
