import { coded, decimal, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { createStreets, Random, toDegrees } from '../town'

const table: Table = {
  name: 'trees',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    text('SPECIES', 'Species', 40),
    smallInteger('PLANTED', 'Year planted'),
    smallInteger('TRUNK_CM', 'Trunk (cm)'),
    decimal('HEIGHT_M', 'Height (m)'),
    text('HEALTH', 'Health', 8, {
      domain: coded('TreeHealth', { good: 'Good', fair: 'Fair', poor: 'Poor' }),
    }),
  ],
  *records() {
    const random = new Random(61)
    const species = [
      'Hackberry',
      'Bur Oak',
      'Silver Maple',
      'Honeylocust',
      'American Elm',
      'Linden',
      'Red Oak',
    ]
    for (const { from, to } of createStreets()) {
      const length = Math.hypot(to[0] - from[0], to[1] - from[1])
      const [x, y] = [(to[0] - from[0]) / length, (to[1] - from[1]) / length]
      const kind = random.pick(species, 0.8)
      for (let distance = 20; distance < length; distance += 15) {
        // There are no trees in intersections, and many are missing elsewhere.
        if (distance % 120 < 12 || distance % 120 > 108 || random.next() < 0.75) continue
        const side = random.next() < 0.5 ? 8 : -8
        const age = random.integer(2, 90)
        const trunk = Math.round(age * random.between(0.8, 1.3)) + 4
        yield {
          geometry: {
            type: 'Point',
            coordinates: toDegrees(from[0] + x * distance - y * side, from[1] + y * distance + x * side),
          },
          attributes: {
            SPECIES: random.next() < 0.7 ? kind : random.pick(species),
            PLANTED: 2025 - age,
            TRUNK_CM: trunk,
            HEIGHT_M: Math.round((3 + Math.sqrt(trunk) * random.between(1.6, 2.2)) * 10) / 10,
            HEALTH: random.pick(['good', 'good', 'fair', 'fair', 'poor'], 0.7),
          },
        }
      }
    }
  },
}
export default table
