import { type Color, classBreaks, marker } from '../../catalog/symbols'
import { date, smallInteger, text } from '../../database/fields'
import { Random } from '../../database/town'
import positionAt from '../positionAt'
import { createRoundTrip } from '../roundTrips'
import type Stream from '../Stream'

const random = new Random(97)
const cars = Array.from({ length: 1000 }, (_, index) => ({
  name: String(index + 1),
  ride: {
    corners: createRoundTrip(random, 20),
    stopSpacing: 120,
    driveSeconds: random.integer(9, 16),
    stopSeconds: random.integer(0, 8),
    secondsAhead: random.integer(0, 9000),
  },
}))

const stream: Stream = {
  geometryType: 'corvaneGeometryPoint',
  displayField: 'CAR',
  trackIdField: 'CAR',
  startTimeField: 'OBSERVED',
  fields: [
    text('CAR', 'Car', 10),
    smallInteger('SPEED', 'Speed (km/h)'),
    smallInteger('HEADING', 'Heading (degrees)'),
    date('OBSERVED', 'Observed'),
  ],
  renderer: classBreaks('SPEED', 0, [
    [5, 'Stopped', carSymbol([205, 40, 40, 255])],
    [30, 'Slow', carSymbol([245, 160, 30, 255])],
    [200, 'Moving', carSymbol([40, 160, 80, 255])],
  ]),
  observe: (time) =>
    cars.map(({ name, ride }) => {
      const { geometry, heading, speed } = positionAt(ride, time)
      return { geometry, attributes: { CAR: name, SPEED: speed, HEADING: heading, OBSERVED: time } }
    }),
}
export default stream

function carSymbol(color: Color) {
  return marker(color, 6, [255, 255, 255, 255], 0.5)
}
