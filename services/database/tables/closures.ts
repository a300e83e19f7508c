import { coded, date, globalId, objectId, text, tracking, trackingFields } from '../fields'
import type Table from '../Table'
import { createStreets, Random, toDegrees } from '../town'

const table: Table = {
  name: 'closures',
  geometryType: 'corvaneGeometryPolyline',
  tracking,
  fields: [
    objectId,
    globalId,
    text('CLOSED', 'Closed', 10, {
      nullable: false,
      defaultValue: 'lane',
      domain: coded('Closure', { road: 'Entire road', lane: 'One lane', sidewalk: 'Sidewalk' }),
    }),
    text('REASON', 'Reason', 120),
    text('DETOUR', 'Detour', 10, { domain: coded('Detour', { signed: 'Signposted', none: 'None' }) }),
    date('FROM_DATE', 'From'),
    date('TO_DATE', 'To'),
    ...trackingFields,
  ],
  *records() {
    const random = new Random(163)
    const reasons = ['Street market', 'Crane on the road', 'New water main', 'Marathon', 'Facade repairs']
    const allStreets = createStreets()
    for (let i = 0; i < 24; i++) {
      const { from, to } = random.pick(allStreets)
      const start = random.between(0.3, 0.62)
      const closed = random.pick(['lane', 'sidewalk', 'road'])
      const startDate = Date.UTC(2026, random.integer(0, 11), random.integer(1, 28), 13)
      yield {
        geometry: {
          type: 'LineString',
          coordinates: [start, start + random.between(0.02, 0.06)].map((fraction) =>
            toDegrees(from[0] + (to[0] - from[0]) * fraction, from[1] + (to[1] - from[1]) * fraction),
          ),
        },
        attributes: {
          CLOSED: closed,
          REASON: random.pick(reasons),
          DETOUR: closed === 'road' ? 'signed' : 'none',
          FROM_DATE: startDate,
          TO_DATE: startDate + random.integer(1, 40) * 86_400_000,
        },
      }
    }
  },
}
export default table
