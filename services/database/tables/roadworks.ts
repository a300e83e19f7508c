import { coded, date, objectId, text } from '../fields'
import type Table from '../Table'
import { createStreets, Random, toDegrees } from '../town'

const table: Table = {
  name: 'roadworks',
  geometryType: 'corvaneGeometryPolyline',
  fields: [
    objectId,
    text('STREET', 'Street', 60),
    text('WORK', 'Work', 10, {
      domain: coded('RoadWork', {
        paving: 'Paving',
        water: 'Water main',
        signals: 'Signals',
        bridge: 'Bridge',
      }),
    }),
    text('CONTRACTOR', 'Contractor', 60),
    date('START_DATE', 'From'),
    date('END_DATE', 'To'),
  ],
  *records() {
    const random = new Random(83)
    const allStreets = createStreets()
    const firms = ["O'Brien & Sons", 'Platte Paving', 'Prairie Utilities', 'Keller Bridgeworks']
    for (let i = 0; i < 180; i++) {
      const { name, from, to } = random.pick(allStreets)
      const start = random.between(0.02, 0.85)
      const length = random.between(0.03, 0.12)
      const startDate = Date.UTC(2025, 0, random.integer(1, 330), 13)
      const ends = [start, start + length].map((fraction) =>
        toDegrees(from[0] + (to[0] - from[0]) * fraction, from[1] + (to[1] - from[1]) * fraction),
      )
      yield {
        geometry: { type: 'LineString', coordinates: ends },
        attributes: {
          STREET: name,
          WORK: random.pick(['paving', 'water', 'signals', 'bridge'], 0.8),
          CONTRACTOR: random.pick(firms),
          START_DATE: startDate,
          END_DATE: startDate + random.integer(5, 60) * 86_400_000,
        },
      }
    }
  },
}
export default table
