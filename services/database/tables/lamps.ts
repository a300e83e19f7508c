import { coded, date, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { createStreets, Random, toDegrees } from '../town'

const table: Table = {
  name: 'lamps',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    text('LAMP_NO', 'Lamp number', 10, { nullable: false }),
    text('STREET', 'Street', 60),
    text('LIGHT', 'Light', 10, {
      defaultValue: 'led',
      domain: coded('LampLight', { led: 'LED', sodium: 'Sodium vapor', halide: 'Metal halide' }),
    }),
    smallInteger('WATTS', 'Power (W)', { domain: { type: 'range', name: 'LampPower', range: [10, 400] } }),
    text('ROUND', 'Maintenance round', 10, {
      domain: coded('LampRound', { north: 'North', south: 'South', centre: 'Center' }),
    }),
    date('CHECKED', 'Checked on'),
  ],
  *records() {
    const random = new Random(157)
    let number = 1000
    for (const { name, kind, from, to } of createStreets()) {
      if (kind !== 'arterial') continue
      const length = Math.hypot(to[0] - from[0], to[1] - from[1])
      const [x, y] = [(to[0] - from[0]) / length, (to[1] - from[1]) / length]
      for (let distance = 20; distance < length; distance += 50) {
        const side = number % 2 ? 9 : -9
        const light = random.pick(['led', 'led', 'sodium', 'halide'], 0.8)
        yield {
          geometry: {
            type: 'Point',
            coordinates: toDegrees(from[0] + x * distance - y * side, from[1] + y * distance + x * side),
          },
          attributes: {
            LAMP_NO: `L-${number++}`,
            STREET: name,
            LIGHT: light,
            WATTS: light === 'led' ? random.pick([40, 60, 80]) : random.pick([100, 150, 250]),
            ROUND: null,
            CHECKED: Date.UTC(random.integer(2022, 2025), random.integer(0, 11), random.integer(1, 28), 15),
          },
        }
      }
    }
  },
}
export default table
