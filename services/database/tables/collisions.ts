import { coded, date, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { Chance, place } from '../town'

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
    const chance = new Chance(89)
    for (let i = 0; i < 1800; i++) {
      const [column, row] = [chance.whole(-20, 20), chance.whole(-15, 15)]
      yield {
        geometry: {
          type: 'Point',
          coordinates: place(column * 120 + chance.between(-9, 9), row * 120 + chance.between(-9, 9)),
        },
        attributes: {
          HAPPENED: Date.UTC(2025, 0, chance.whole(1, 365), chance.whole(0, 23), chance.whole(0, 59)),
          SEVERITY: chance.next() < 0.01 ? 'fatal' : chance.next() < 0.25 ? 'injury' : 'damage',
          VEHICLES: chance.whole(1, 3),
          WEATHER: chance.pick(['Clear', 'Clear', 'Rain', 'Snow', 'Fog'], 0.7),
        },
      }
    }
  },
}
export default table
