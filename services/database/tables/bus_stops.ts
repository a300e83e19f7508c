import { objectId, text } from '../fields'
import type Table from '../Table'
import { place, streets } from '../town'

/** The number of blocks between stops. */
const step = 3

/** Buses run along the largest streets, and stop at intersections. */
const table: Table = {
  name: 'bus_stops',
  geometryType: 'corvaneGeometryPoint',
  fields: [objectId, text('NAME', 'Name', 80), text('LINE', 'Line', 20), text('EVERY', 'Frequency', 40)],
  *records() {
    const all = streets()
    const runsEast = ({ from, to }: (typeof all)[number]) => from[1] === to[1]
    const lines = all.filter(({ kind }) => kind === 'arterial')
    for (const [index, line] of lines.entries()) {
      const crossings = all.filter((other) => runsEast(other) !== runsEast(line))
      for (let at = 1; at < crossings.length; at += step) {
        const [east, north] = runsEast(line)
          ? [crossings[at].from[0], line.from[1]]
          : [line.from[0], crossings[at].from[1]]
        yield {
          geometry: { type: 'Point', coordinates: place(east, north) },
          attributes: {
            NAME: `${line.name} at ${crossings[at].name}`,
            LINE: String(10 + index),
            EVERY: `Every ${10 + (index % 3) * 5} minutes`,
          },
        }
      }
    }
  },
}
export default table
