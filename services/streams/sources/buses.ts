import { type Color, marker, uniqueValues } from '../../catalog/symbols'
import { coded, date, integer, smallInteger, text } from '../../database/fields'
import positionAt, { lengthOf, loop, type Ride } from '../positionAt'
import type Stream from '../Stream'

/** Bus lines through the town, along streets that allow their direction. */
const lines: [name: string, code: string, color: Color, corners: Ride['corners']][] = [
  ['Downtown Circle', 'red', [206, 52, 60, 255], loop(-960, -480, 960, 480)],
  ['North Loop', 'blue', [42, 101, 176, 255], loop(-1320, 0, 1440, 1680)],
  ['South Loop', 'green', [52, 138, 78, 255], loop(-1320, -1680, 1440, -120)],
  ['West Side', 'yellow', [232, 170, 40, 255], loop(-2280, -960, -480, 960)],
]
const busesPerLine = 6
/** Meters between two stops. */
const stopSpacing = 240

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
    lines.map(([name, code, color]) => [code, name, busSymbol(color)]),
  ),
  observe: (time) =>
    lines.flatMap(([line, colorCode, , corners], index) =>
      Array.from({ length: busesPerLine }, (_, number) => {
        const stopsAhead = Math.round(((number / busesPerLine) * lengthOf(corners)) / stopSpacing)
        const ride = {
          corners,
          stopSpacing,
          driveSeconds: 27,
          stopSeconds: 12,
          secondsAhead: number * 7,
          stopsAhead,
        }
        const { geometry, heading } = positionAt(ride, time)
        const attributes = {
          BUS: `${index + 1}${String(number + 1).padStart(2, '0')}`,
          LINE: line,
          COLOR: colorCode,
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

function busSymbol(color: Color) {
  return { ...marker(color, 13, [255, 255, 255, 255], 2), style: 'corvaneSMSSquare' }
}
