import { type Color, marker, uniqueValues } from '../../catalog/symbols'
import { coded, date, smallInteger, text } from '../../database/fields'
import { Random } from '../../database/town'
import positionAt from '../positionAt'
import { createRoundTrip } from '../roundTrips'
import type Stream from '../Stream'

const random = new Random(71)
const plows = Array.from({ length: 14 }, (_, index) => ({
  name: `P-${String(index + 1).padStart(2, '0')}`,
  ride: {
    corners: createRoundTrip(random, 9),
    stopSpacing: 120,
    driveSeconds: 18,
    stopSeconds: 1,
    secondsAhead: random.integer(0, 9000),
  },
}))

/** Seconds that a load of salt lasts, and seconds of plowing without salt before that. */
const [saltingSeconds, clearingSeconds] = [900, 300]

const stream: Stream = {
  geometryType: 'corvaneGeometryPoint',
  displayField: 'PLOUGH',
  trackIdField: 'PLOUGH',
  startTimeField: 'OBSERVED',
  fields: [
    text('PLOUGH', 'Plow', 10),
    text('TASK', 'Task', 10, {
      domain: coded('PloughTask', { clearing: 'Plowing', salting: 'Spreading salt' }),
    }),
    smallInteger('SALT', 'Salt left (%)'),
    smallInteger('SPEED', 'Speed (km/h)'),
    smallInteger('HEADING', 'Heading (degrees)'),
    date('OBSERVED', 'Observed'),
  ],
  renderer: uniqueValues('TASK', [
    ['clearing', 'Plowing', plowSymbol([235, 120, 40, 255])],
    ['salting', 'Spreading salt', plowSymbol([40, 170, 190, 255])],
  ]),
  observe: (time) =>
    plows.map(({ name, ride }) => {
      const { geometry, heading, speed } = positionAt(ride, time)
      const secondsInCycle = (time / 1000 + ride.secondsAhead) % (clearingSeconds + saltingSeconds)
      const attributes = {
        PLOUGH: name,
        TASK: secondsInCycle < clearingSeconds ? 'clearing' : 'salting',
        SALT: Math.round(
          100 * Math.min(1, (clearingSeconds + saltingSeconds - secondsInCycle) / saltingSeconds),
        ),
        SPEED: speed,
        HEADING: heading,
        OBSERVED: time,
      }
      return { geometry, attributes }
    }),
}
export default stream

function plowSymbol(color: Color) {
  return { ...marker(color, 14, [255, 255, 255, 255], 2), style: 'corvaneSMSDiamond' }
}
