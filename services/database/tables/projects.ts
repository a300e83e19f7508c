import { coded, date, decimal, globalId, objectId, text, tracking, trackingFields } from '../fields'
import type Table from '../Table'
import { rectangle } from '../town'

const areas: [string, string, number, [number, number, number, number]][] = [
  ['Depot Quarter', 'mixed', 18.4, [-1440, 120, 480, 480]],
  ['South Commons', 'park', 2.1, [120, -1440, 360, 240]],
  ['Creekside Homes', 'housing', 9.75, [960, 600, 360, 360]],
  ['Mill Yard', 'industry', 6.2, [-2280, -360, 360, 480]],
  ['Library Square', 'public', 12, [-120, 240, 240, 120]],
]

const table: Table = {
  name: 'projects',
  geometryType: 'corvaneGeometryPolygon',
  tracking,
  fields: [
    objectId,
    globalId,
    text('NAME', 'Name', 60, { nullable: false }),
    text('LAND_USE', 'Land use', 10, {
      nullable: false,
      defaultValue: 'mixed',
      domain: coded('LandUse', {
        housing: 'Housing',
        mixed: 'Mixed use',
        industry: 'Industry',
        public: 'Public building',
        park: 'Park',
      }),
    }),
    decimal('BUDGET', 'Budget (million $)', { domain: { type: 'range', name: 'Budget', range: [0, 500] } }),
    date('DECIDED', 'Decided on'),
    ...trackingFields,
  ],
  *records() {
    for (const [index, [name, use, budget, box]] of areas.entries()) {
      yield {
        geometry: rectangle(...box),
        attributes: { NAME: name, LAND_USE: use, BUDGET: budget, DECIDED: Date.UTC(2025, index * 2, 14, 18) },
      }
    }
  },
}
export default table
