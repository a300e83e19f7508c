import { coded, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { createStreets, speedLimits, toDegrees } from '../town'

const lanes = { arterial: 4, collector: 2, local: 2 }

const table: Table = {
  name: 'streets',
  geometryType: 'corvaneGeometryPolyline',
  fields: [
    objectId,
    text('NAME', 'Name', 60),
    text('CLASS', 'Class', 10, {
      domain: coded('StreetClass', { arterial: 'Arterial', collector: 'Collector', local: 'Local street' }),
    }),
    smallInteger('SPEED_LIMIT', 'Speed limit (mph)'),
    smallInteger('LANES', 'Lanes'),
    text('ONE_WAY', 'One way', 10, {
      domain: coded('OneWay', {
        forward: 'In the direction of the line',
        backward: 'Against the direction of the line',
      }),
    }),
  ],
  *records() {
    const partCount = 5
    for (const { name, kind, from, to, oneWay } of createStreets()) {
      for (let part = 0; part < partCount; part++) {
        const ends = [part, part + 1].map((step) =>
          toDegrees(
            from[0] + ((to[0] - from[0]) * step) / partCount,
            from[1] + ((to[1] - from[1]) * step) / partCount,
          ),
        )
        yield {
          geometry: { type: 'LineString', coordinates: ends },
          attributes: {
            NAME: name,
            CLASS: kind,
            SPEED_LIMIT: speedLimits[kind],
            LANES: lanes[kind],
            ONE_WAY: oneWay ?? null,
          },
        }
      }
    }
  },
}
export default table
