import { globalId, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { createStreets, Random, toDegrees } from '../town'

const table: Table = {
  name: 'water_mains',
  geometryType: 'corvaneGeometryPolyline',
  fields: [
    objectId,
    globalId,
    text('STREET', 'Street', 60),
    text('MATERIAL', 'Material', 20),
    smallInteger('DIAMETER_MM', 'Diameter (mm)'),
    smallInteger('LAID', 'Year installed'),
  ],
  *records() {
    const random = new Random(97)
    const diameters = { arterial: 600, collector: 300, local: 150 }
    for (const { name, kind, from, to } of createStreets()) {
      yield {
        geometry: { type: 'LineString', coordinates: [from, to].map(([x, y]) => toDegrees(x + 3, y + 3)) },
        attributes: {
          STREET: name,
          MATERIAL: random.pick(['Cast iron', 'Ductile iron', 'PVC']),
          DIAMETER_MM: diameters[kind],
          LAID: random.integer(1910, 2020),
        },
      }
    }
  },
}
export default table
