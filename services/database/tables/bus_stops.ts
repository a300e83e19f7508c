import { objectId, text } from '../fields'
import type Table from '../Table'
import { createStreets, toDegrees } from '../town'

/** The number of blocks between stops. */
const step = 3

/** Buses run along the largest streets, and stop at intersections. */
const table: Table = {
  name: 'bus_stops',
  geometryType: 'corvaneGeometryPoint',
  fields: [objectId, text('NAME', 'Name', 80), text('LINE', 'Line', 20), text('EVERY', 'Frequency', 40)],
  *records() {
    const allStreets = createStreets()
    const runsEast = ({ from, to }: (typeof allStreets)[number]) => from[1] === to[1]
    const lines = allStreets.filter(({ kind }) => kind === 'arterial')
    for (const [index, line] of lines.entries()) {
      const crossings = allStreets.filter((other) => runsEast(other) !== runsEast(line))
      for (let i = 1; i < crossings.length; i += step) {
        const [east, north] = runsEast(line)
          ? [crossings[i].from[0], line.from[1]]
          : [line.from[0], crossings[i].from[1]]
        yield {
          geometry: { type: 'Point', coordinates: toDegrees(east, north) },
          attributes: {
            NAME: `${line.name} at ${crossings[i].name}`,
            LINE: String(10 + index),
            EVERY: `Every ${10 + (index % 3) * 5} minutes`,
          },
        }
      }
    }
  },
}
export default table
