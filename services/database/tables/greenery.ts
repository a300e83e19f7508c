import { coded, globalId, objectId, smallInteger, text, tracking, trackingFields } from '../fields'
import type Table from '../Table'
import { createBlocks, Random, rectangle } from '../town'

export const greeneryKinds = {
  lawn: 'Lawn',
  flowers: 'Flower bed',
  shrubs: 'Shrubs',
  playground: 'Playground',
}

/** The areas that gardeners look after. In each park, they are right next to each other. */
const table: Table = {
  name: 'greenery',
  geometryType: 'corvaneGeometryPolygon',
  tracking,
  fields: [
    objectId,
    globalId,
    text('KIND', 'Type', 10, {
      nullable: false,
      defaultValue: 'lawn',
      domain: coded('GreeneryKind', greeneryKinds),
    }),
    text('CARE', 'Care', 10),
    smallInteger('ROUNDS', 'Rounds per year', { domain: { type: 'range', name: 'Rounds', range: [0, 52] } }),
    text('GARDENER', 'Gardener', 60),
    ...trackingFields,
  ],
  *records() {
    const random = new Random(167)
    for (const { zone, west, south } of createBlocks()) {
      if (zone !== 'P') continue
      const [width, height] = [random.integer(30, 70), random.integer(30, 70)]
      const beds: [string, [number, number, number, number]][] = [
        ['lawn', [west + 10, south + 10, width, 100]],
        [random.pick(['flowers', 'shrubs']), [west + 10 + width, south + 10, 100 - width, height]],
        [
          random.pick(['playground', 'shrubs']),
          [west + 10 + width, south + 10 + height, 100 - width, 100 - height],
        ],
      ]
      for (const [kind, box] of beds)
        yield {
          geometry: rectangle(...box),
          attributes: {
            KIND: kind,
            CARE: null,
            ROUNDS: random.integer(2, 20),
            GARDENER: random.pick(['Clara Svoboda', 'Hugo Okafor', "Nora D'Angelo", 'Samuel Tran']),
          },
        }
    }
  },
}
export default table
