import { type Colour, marker, uniqueValues } from '../../catalog/symbols'
import { coded, date, integer, smallInteger, text } from '../../database/fields'
import along, { lengthOf, loop, type Ride } from '../rides'
import type Stream from '../Stream'

/** Bus lines through the town, along streets that allow their direction. */
const lines: [name: string, code: string, colour: Colour, corners: Ride['corners']][] = [
  ['Downtown Circle', 'red', [206, 52, 60, 255], loop(-960, -480, 960, 480)],
  ['North Loop', 'blue', [42, 101, 176, 255], loop(-1320, 0, 1440, 1680)],
  ['South Loop', 'green', [52, 138, 78, 255], loop(-1320, -1680, 1440, -120)],
  ['West Side', 'yellow', [232, 170, 40, 255], loop(-2280, -960, -480, 960)],
]
const busesOfLine = 6
/** Meters between two stops. */
const leg = 240

const stream: Stream = {
  geometryType: 'corvaneGeometryPoint',
  displayField: 'LINE',
  trackIdField: 'BUS',
  startTimeField: 'OBSERVED',
  fields: [
    text('BUS', 'Bus', 10),
    text('LINE', 'Line', 40),
    text('COLOR', 'Line color', 10, {
      domain: coded('LineColor', { red: 'Red', blue: 'Blue', green: 'Green', yellow: 'Yellow' }),
    }),
    smallInteger('HEADING', 'Heading (degrees)'),
    integer('PASSENGERS', 'Passengers'),
    date('OBSERVED', 'Observed'),
  ],
  renderer: uniqueValues(
    'COLOR',
    lines.map(([name, code, colour]) => [code, name, bus(colour)]),
  ),
  observe: (time) =>
    lines.flatMap(([line, colour, , corners], index) =>
      Array.from({ length: busesOfLine }, (_, number) => {
        const stopsAhead = Math.round(((number / busesOfLine) * lengthOf(corners)) / leg)
        const ride = { corners, leg, drive: 27, rest: 12, ahead: number * 7, stopsAhead }
        const { geometry, heading } = along(ride, time)
        const attributes = {
          BUS: `${index + 1}${String(number + 1).padStart(2, '0')}`,
          LINE: line,
          COLOR: colour,
          HEADING: heading,
          // Buses fill and empty over half an hour, each at a different time.
          PASSENGERS: Math.round(22 + 20 * Math.sin(time / 286_000 + index * 2 + number)),
          OBSERVED: time,
        }
        return { geometry, attributes }
      }),
    ),
}
export default stream

function bus(colour: Colour) {
  return { ...marker(colour, 13, [255, 255, 255, 255], 2), style: 'corvaneSMSSquare' }
}
