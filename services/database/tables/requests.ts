import { coded, date, globalId, objectId, smallInteger, text, tracking, trackingFields } from '../fields'
import type Table from '../Table'
import { Random, toDegrees } from '../town'

/** What citizens report, with sample descriptions for each type. */
export const requestKinds = {
  1: [
    'Pothole',
    ['Wheel-deep hole in the right lane', 'Broken asphalt at the curb', 'Old patch has come loose'],
  ],
  2: ['Street light', ['Light is out', 'Light flickers all night', 'Pole leans after a collision']],
  3: ['Fallen tree', ['Branch blocks the sidewalk', 'Trunk across the bicycle path']],
  4: ['Graffiti', ['On the underpass wall', 'On the bus shelter']],
} as const

const table: Table = {
  name: 'requests',
  geometryType: 'corvaneGeometryPoint',
  tracking,
  fields: [
    objectId,
    globalId,
    smallInteger('KIND', 'Type', {
      nullable: false,
      defaultValue: 1,
      domain: coded(
        'RequestKind',
        Object.entries(requestKinds).map(([code, [name]]) => [Number(code), name]),
      ),
    }),
    text('STATUS', 'Status', 10, {
      nullable: false,
      defaultValue: 'new',
      domain: coded('RequestStatus', { new: 'New', assigned: 'Assigned', done: 'Done' }),
    }),
    smallInteger('PRIORITY', 'Priority (1 to 5)', {
      domain: { type: 'range', name: 'Priority', range: [1, 5] },
    }),
    text('DESCRIPTION', 'Description', 250),
    text('REPORTED_BY', 'Reported by', 80),
    date('REPORTED', 'Reported on'),
    ...trackingFields,
  ],
  *records() {
    const random = new Random(71)
    const reporters = [
      "Sean O'Brien",
      'Linh Nguyen',
      'Ruth Olson',
      'Omar Haddad',
      'Elena Garcia',
      'José Muñoz',
    ]
    for (let i = 0; i < 400; i++) {
      const kind = random.pick([1, 2, 3, 4] as const, 0.8)
      const reportedAt = Date.UTC(
        2025,
        random.integer(0, 11),
        random.integer(1, 28),
        random.integer(12, 23),
        random.integer(0, 59),
      )
      const status = random.pick(kind === 4 ? ['done', 'new'] : ['done', 'done', 'assigned', 'new'])
      yield {
        geometry: {
          type: 'Point',
          coordinates: toDegrees(random.between(-2300, 2300), random.between(-1750, 1750)),
        },
        attributes: {
          KIND: kind,
          STATUS: status,
          PRIORITY: random.integer(1, 5),
          DESCRIPTION: random.pick(requestKinds[kind][1]),
          REPORTED_BY: random.pick(reporters),
          REPORTED: reportedAt,
          [tracking.creatorField]: 'publisher',
          [tracking.creationDateField]: reportedAt,
          [tracking.editorField]: 'publisher',
          [tracking.editDateField]: reportedAt + (status === 'done' ? 3 * 86_400_000 : 0),
        },
      }
    }
  },
}
export default table
