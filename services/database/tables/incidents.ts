import { coded, date, globalId, integer, objectId, text, tracking, trackingFields } from '../fields'
import type Table from '../Table'
import { toDegrees } from '../town'

export const incidentKinds = {
  fire: 'Fire',
  spill: 'Chemical spill',
  gas: 'Gas leak',
  flood: 'Flooding',
}

/** The incidents, with their centers in meters from the town's center, and their radius. */
const areas: [string, keyof typeof incidentKinds, number | null, [east: number, north: number], number][] = [
  ['Warehouse fire on the south side', 'fire', 340, [-900, -1100], 260],
  ['Burst water main at the creek', 'flood', null, [1300, 700], 180],
]

const table: Table = {
  name: 'incidents',
  geometryType: 'corvaneGeometryPolygon',
  tracking,
  fields: [
    objectId,
    globalId,
    text('KIND', 'Type', 10, {
      nullable: false,
      defaultValue: 'fire',
      domain: coded('IncidentKind', incidentKinds),
    }),
    text('NAME', 'Name', 80),
    text('STATE', 'Status', 10, {
      defaultValue: 'active',
      domain: coded('IncidentState', { active: 'Active', over: 'Resolved' }),
    }),
    integer('PEOPLE', 'People to notify'),
    date('REPORTED', 'Reported on'),
    text('NOTE', 'Note', 400),
    ...trackingFields,
  ],
  *records() {
    for (const [index, [name, kind, people, center, radius]] of areas.entries()) {
      yield {
        geometry: { type: 'Polygon', coordinates: [circle(center, radius)] },
        attributes: {
          KIND: kind,
          NAME: name,
          STATE: index ? 'active' : 'over',
          PEOPLE: people,
          REPORTED: Date.UTC(2026, 0, 8 + index, 15, 40),
          NOTE: null,
        },
      }
    }
  },
}
export default table

function circle([east, north]: [number, number], radius: number) {
  return Array.from({ length: 37 }, (_, index) => {
    const angle = ((index % 36) * Math.PI) / 18
    return toDegrees(east + radius * Math.cos(angle), north + radius * Math.sin(angle))
  })
}
