import { coded, globalId, objectId, smallInteger, text, tracking, trackingFields } from '../fields'
import type Table from '../Table'
import { toDegrees } from '../town'

const routes: [string, string, [number, number][]][] = [
  [
    'Antelope Creek Trail',
    'built',
    [
      [900, -1800],
      [780, -1100],
      [620, -500],
      [640, 200],
      [420, 900],
      [480, 1800],
    ],
  ],
  [
    'Rock Island Trail',
    'built',
    [
      [1500, -1800],
      [1380, -900],
      [1300, -100],
      [1120, 700],
    ],
  ],
  [
    'N Street Bikeway',
    'built',
    [
      [-960, 0],
      [0, 0],
      [1200, 0],
    ],
  ],
  [
    'Haymarket Connector',
    'planned',
    [
      [-1200, 360],
      [-960, 240],
      [-960, 0],
    ],
  ],
  [
    'West Loop',
    'proposed',
    [
      [-2200, -1500],
      [-2200, 0],
      [-2000, 1400],
      [-960, 1700],
    ],
  ],
]

const table: Table = {
  name: 'bicycle_routes',
  geometryType: 'corvaneGeometryPolyline',
  tracking,
  fields: [
    objectId,
    globalId,
    text('NAME', 'Name', 80),
    text('STATE', 'Status', 10, {
      defaultValue: 'proposed',
      domain: coded('RouteState', { proposed: 'Proposed', planned: 'Planned', built: 'Built' }),
    }),
    smallInteger('WIDTH_CM', 'Width (cm)'),
    ...trackingFields,
  ],
  *records() {
    for (const [name, state, points] of routes) {
      yield {
        geometry: { type: 'LineString', coordinates: points.map(([east, north]) => toDegrees(east, north)) },
        attributes: { NAME: name, STATE: state, WIDTH_CM: state === 'built' ? 300 : 350 },
      }
    }
  },
}
export default table
