import { globalId, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { createBlocks, Random, toDegrees } from '../town'

const table: Table = {
  name: 'hydrants',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    globalId,
    text('HYDRANT_NO', 'Hydrant number', 10),
    smallInteger('PRESSURE_KPA', 'Pressure (kPa)'),
  ],
  *records() {
    const random = new Random(101)
    for (const { column, row, west, south } of createBlocks()) {
      if ((column + row) % 2) continue
      yield {
        geometry: { type: 'Point', coordinates: toDegrees(west + 11, south + 11) },
        attributes: { HYDRANT_NO: `H-${row * 100 + column + 1000}`, PRESSURE_KPA: random.integer(280, 620) },
      }
    }
  },
}
export default table
