import { coded, date, integer, smallInteger, text } from '../database/fields'
import { place } from '../database/town'
import type Stream from './Stream'

/** Rounds through the town by their corners, in metres from its centre. */
const lines: [name: string, colour: string, corners: [number, number][]][] = [
  ['Downtown Circle', 'red', loop(-960, -480, 960, 480)],
  ['North Loop', 'blue', loop(-1440, 0, 1440, 1680)],
  ['South Loop', 'green', loop(-1440, -1680, 1440, 0)],
  ['West Side', 'yellow', loop(-2280, -960, -480, 960)],
]
const busesOfLine = 6
/** Metres in a second, about what a bus makes between its stops. */
const pace = 9

const stream: Stream = {
  geometryType: 'corvaneGeometryPoint',
  displayField: 'LINE',
  trackIdField: 'BUS',
  startTimeField: 'OBSERVED',
  fields: [
    text('BUS', 'Bus', 10),
    text('LINE', 'Line', 40),
    text('COLOR', 'Colour of the line', 10, {
      domain: coded('LineColor', { red: 'Red', blue: 'Blue', green: 'Green', yellow: 'Yellow' }),
    }),
    smallInteger('HEADING', 'Heading (degrees)'),
    integer('PASSENGERS', 'Passengers'),
    date('OBSERVED', 'Observed'),
  ],
  interval: 1000,
  observe(time) {
    return lines.flatMap(([line, colour, corners], index) =>
      Array.from({ length: busesOfLine }, (_, number) => {
        const round = lengthOf(corners)
        const { east, north, heading } = pointAlong(
          corners,
          ((time / 1000) * pace + (number * round) / busesOfLine) % round,
        )
        const [x, y] = place(east, north)
        return {
          geometry: { x, y, spatialReference: { wkid: 4326 } },
          attributes: {
            BUS: `${index + 1}${String(number + 1).padStart(2, '0')}`,
            LINE: line,
            COLOR: colour,
            HEADING: heading,
            // They fill and empty over half an hour, each in its own time.
            PASSENGERS: Math.round(22 + 20 * Math.sin(time / 286_000 + index * 2 + number)),
            OBSERVED: time,
          },
        }
      }),
    )
  },
}
export default stream

function loop(west: number, south: number, east: number, north: number): [number, number][] {
  return [
    [west, south],
    [west, north],
    [east, north],
    [east, south],
    [west, south],
  ]
}

function lengthOf(corners: [number, number][]): number {
  return corners.reduce((sum, [x, y], index) => {
    const [beforeX, beforeY] = corners[index - 1] ?? [x, y]
    return sum + Math.hypot(x - beforeX, y - beforeY)
  }, 0)
}

function pointAlong(corners: [number, number][], way: number) {
  let left = way
  for (const [index, [x, y]] of corners.entries()) {
    const [toX, toY] = corners[index + 1] ?? [x, y]
    const length = Math.hypot(toX - x, toY - y)
    if (left > length) {
      left -= length
      continue
    }
    const part = length ? left / length : 0
    const heading = Math.round((Math.atan2(toX - x, toY - y) * 180) / Math.PI + 360) % 360
    return { east: x + (toX - x) * part, north: y + (toY - y) * part, heading }
  }
  return { east: corners[0][0], north: corners[0][1], heading: 0 }
}
