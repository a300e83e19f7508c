import { objectId, text } from '../fields'
import type Table from '../Table'
import { createBlocks, Random, rectangle } from '../town'

export const parkNames =
  'Acorn,Beaver,Cedar,Dove,Elm,Finch,Grove,Heron,Iris,Juniper,Kingfisher,Linden,Maple,Nightingale,Orchard,Pine,Quail,Robin,Spruce,Thistle,Violet,Willow'
    .split(',')
    .map((name) => `${name} Park`)
const amenities = ['Playground', 'Benches and lawn', 'Playground, ball court', 'Pond', 'Off-leash dog area']

const table: Table = {
  name: 'parks',
  geometryType: 'corvaneGeometryPolygon',
  fields: [objectId, text('NAME', 'Name', 60), text('OFFERS', 'Features', 80), text('OPEN', 'Hours', 40)],
  *records() {
    const random = new Random(227)
    const parks = createBlocks().filter(({ zone }) => zone === 'P')
    for (const [index, { west, south }] of parks.entries()) {
      const name = parkNames[index] ?? parkNames[index % parkNames.length].replace('Park', 'Gardens')
      yield {
        geometry: rectangle(west + 10, south + 10, 100, 100),
        attributes: {
          NAME: name,
          OFFERS: random.pick(amenities),
          OPEN: 'Dawn to dusk',
        },
      }
    }
  },
}
export default table
