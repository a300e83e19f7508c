import { coded, decimal, objectId, text } from '../fields'
import type Table from '../Table'
import { blockSize, createBlocks, rectangle } from '../town'

export const zones = coded('Zone', {
  'B-4': 'Central business',
  'B-1': 'Local business',
  'R-6': 'Residential, high density',
  'R-4': 'Residential, medium density',
  'R-2': 'Residential, low density',
  'I-1': 'Industrial',
  P: 'Park and open space',
})

const maxHeights: Record<string, number> = {
  'B-4': 60,
  'B-1': 18,
  'R-6': 15,
  'R-4': 11,
  'R-2': 9,
  'I-1': 22,
  P: 5,
}

const table: Table = {
  name: 'zoning',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    text('ZONE', 'Zone', 4, { domain: zones }),
    decimal('MAX_HEIGHT', 'Maximum height (m)'),
    text('ORDINANCE', 'Ordinance', 12),
  ],
  *records() {
    for (const { zone, west, south, row } of createBlocks()) {
      yield {
        geometry: rectangle(west, south, blockSize, blockSize),
        attributes: { ZONE: zone, MAX_HEIGHT: maxHeights[zone], ORDINANCE: `${19000 + row * 7}` },
      }
    }
  },
}
export default table
