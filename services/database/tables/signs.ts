import { coded, date, globalId, objectId, text, tracking, trackingFields } from '../fields'
import type Table from '../Table'
import { createStreets, Random, toDegrees } from '../town'

/** The text on each sign, and what people call it. */
export const signs = {
  stop: ['STOP', 'Stop'],
  yield: ['YIELD', 'Yield'],
  speed25: ['25', 'Speed limit 25'],
  speed35: ['35', 'Speed limit 35'],
  speed45: ['45', 'Speed limit 45'],
  parking: ['P', 'Parking'],
  toilets: ['WC', 'Restrooms'],
  information: ['i', 'Information'],
  hospital: ['H', 'Hospital'],
} as const

export type Sign = keyof typeof signs

const speedSigns = { collector: 'speed35', arterial: 'speed45' } as const

const table: Table = {
  name: 'signs',
  geometryType: 'corvaneGeometryPoint',
  tracking,
  fields: [
    objectId,
    globalId,
    text('SIGN', 'Sign', 12, {
      nullable: false,
      defaultValue: 'stop',
      domain: coded(
        'Sign',
        Object.fromEntries(Object.entries(signs).map(([code, [, name]]) => [code, name])),
      ),
    }),
    text('STANDS_ON', 'Mounted on', 10, {
      domain: coded('SignMount', { post: 'Separate post', lamp: 'Street lamp', wall: 'Wall' }),
    }),
    text('STATE', 'Condition', 10, {
      domain: coded('SignState', { good: 'Good', faded: 'Faded', bent: 'Bent', missing: 'Missing' }),
    }),
    date('MOUNTED', 'Installed on'),
    ...trackingFields,
  ],
  *records() {
    const random = new Random(149)
    const createRecord = (sign: Sign, east: number, north: number) => ({
      geometry: { type: 'Point' as const, coordinates: toDegrees(east, north) },
      attributes: {
        SIGN: sign,
        STANDS_ON: random.pick(['post', 'post', 'lamp'], 0.9),
        STATE: random.pick(['good', 'good', 'good', 'faded', 'bent'], 0.8),
        MOUNTED: Date.UTC(random.integer(2004, 2025), random.integer(0, 11), random.integer(1, 28), 15),
      },
    })
    for (const { kind, from, to } of createStreets()) {
      const runsEast = from[1] === to[1]
      const sign = kind === 'local' ? random.pick(['stop', 'stop', 'yield'] as const) : speedSigns[kind]
      for (const end of kind === 'local' ? [random.pick([-1, 1])] : [-1, 1]) {
        const offset = end * random.integer(1, 9) * 120 + (kind === 'local' ? -12 : 45)
        yield runsEast ? createRecord(sign, offset, from[1] - 9) : createRecord(sign, from[0] + 9, offset)
      }
    }
    const facilitySigns: [Sign, number][] = [
      ['parking', 14],
      ['toilets', 6],
      ['information', 5],
      ['hospital', 3],
    ]
    for (const [sign, count] of facilitySigns)
      for (let i = 0; i < count; i++)
        yield createRecord(sign, random.integer(-9, 9) * 120 + 60, random.integer(-7, 7) * 120 + 11)
  },
}
export default table
