import { coded, date, integer, objectId, text } from '../fields'
import type Table from '../Table'
import { Random, toDegrees } from '../town'

const kinds = { house: 'House', bridge: 'Bridge', mill: 'Mill', church: 'Church', memorial: 'Memorial' }
const names = ['Miller', 'Prairie', 'Salt Creek', 'Haymarket', 'Union', 'Old Capitol', 'Weber', 'Riverside']

/** Most dates are before 1970, so their timestamps are negative. */
const table: Table = {
  name: 'monuments',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    text('NAME', 'Name', 60),
    text('KIND', 'Type', 10, { domain: coded('MonumentKind', kinds) }),
    date('BUILT', 'Built on'),
    date('LISTED', 'Listed on'),
    integer('VISITORS', 'Visitors per year'),
    text('PAGE', 'Web page', 120),
  ],
  *records() {
    const random = new Random(131)
    for (let i = 1; i <= 2600; i++) {
      const kind = random.pick(Object.keys(kinds) as (keyof typeof kinds)[], 0.8)
      const built = random.integer(1856, 1978)
      yield {
        geometry: {
          type: 'Point',
          coordinates: toDegrees(random.between(-2400, 2400), random.between(-1800, 1800)),
        },
        attributes: {
          NAME: `${random.pick(names)} ${kinds[kind]}`,
          KIND: kind,
          BUILT: Date.UTC(built, random.integer(0, 11), random.integer(1, 28), 15),
          LISTED:
            random.next() < 0.2 ? null : Date.UTC(random.integer(Math.max(built, 1931), 2024), 5, 1, 15),
          VISITORS: random.next() < 0.3 ? null : random.integer(20, 40_000),
          PAGE: i % 5 ? null : `https://example.com/monuments/${i}`,
        },
      }
    }
  },
}
export default table
