import { integer, objectId, text } from '../fields'
import type Table from '../Table'
import { createLots, Random, rectangle } from '../town'
import { zones } from './zoning'

const table: Table = {
  name: 'parcels',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    text('PARCEL_NO', 'Parcel number', 12),
    text('ADDRESS', 'Address'),
    text('OWNER', 'Owner', 80),
    text('ZONE', 'Zone', 4, { domain: zones }),
    integer('AREA_M2', 'Area (m²)'),
    integer('LAND_VALUE', 'Land value ($)'),
  ],
  *records() {
    const random = new Random(31)
    for (const lot of createLots()) {
      const nearness = 1 + 8 / (1 + Math.hypot(lot.west, lot.south) / 400)
      yield {
        geometry: rectangle(lot.west, lot.south, lot.width, lot.height),
        attributes: {
          PARCEL_NO: lot.number,
          ADDRESS: lot.address,
          OWNER: lot.owner,
          ZONE: lot.zone,
          AREA_M2: Math.round(lot.width * lot.height),
          LAND_VALUE: Math.round(nearness * random.between(18, 30)) * 1000,
        },
      }
    }
  },
}
export default table
