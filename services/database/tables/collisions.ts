import { coded, date, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { Random, toDegrees } from '../town'

const table: Table = {
  name: 'collisions',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    date('HAPPENED', 'Date'),
    text('SEVERITY', 'Severity', 8, {
      domain: coded('Severity', { damage: 'Damage only', injury: 'Injury', fatal: 'Fatal' }),
    }),
    smallInteger('VEHICLES', 'Vehicles'),
    text('WEATHER', 'Weather', 20),
  ],
  *records() {
    const random = new Random(89)
    for (let i = 0; i < 1800; i++) {
      const [column, row] = [random.integer(-20, 20), random.integer(-15, 15)]
      yield {
        geometry: {
          type: 'Point',
          coordinates: toDegrees(column * 120 + random.between(-9, 9), row * 120 + random.between(-9, 9)),
        },
        attributes: {
          HAPPENED: Date.UTC(2025, 0, random.integer(1, 365), random.integer(0, 23), random.integer(0, 59)),
          SEVERITY: random.next() < 0.01 ? 'fatal' : random.next() < 0.25 ? 'injury' : 'damage',
          VEHICLES: random.integer(1, 3),
          WEATHER: random.pick(['Clear', 'Clear', 'Rain', 'Snow', 'Fog'], 0.7),
        },
      }
    }
  },
}
export default table
