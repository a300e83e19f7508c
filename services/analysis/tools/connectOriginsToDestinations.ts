import { quote } from '../../database/columns'
import { integer } from '../../database/fields'
import { findField } from '../../layers/parameters'
import ServiceFault from '../../ServiceFault'
import { dataFields } from '../fields'
import { network } from '../rights'
import { routeFields, routeOf } from '../routeLines'
import type Sheet from '../Sheet'
import tool, { layer } from '../tool'
import { connect, readTravel, rowsFrom, type Stop, stopsIn, travelMode } from '../travel'
import type Workspace from '../Workspace'

const most = 10_000
const ends = [integer('FROM_ID', 'From'), integer('TO_ID', 'To')]

export default tool({
  label: 'Connect Origins to Destinations',
  description:
    'Finds the route from each origin to its destination along the streets of the sample town. Destinations are matched by ID or by their order in the list, unless there is only one.',
  privileges: [network],
  inputs: {
    originsLayer: layer('Origins'),
    destinationsLayer: layer('Destinations'),
    originsLayerRouteIDField: {
      label: 'Route ID field of the origins',
      dataType: 'GPString',
      optional: true,
    },
    destinationsLayerRouteIDField: {
      label: 'Route ID field of the destinations',
      dataType: 'GPString',
      optional: true,
    },
    travelMode,
  },
  outputs: { routesLayer: 'Routes' },
  async run(values, work) {
    const [origins, destinations] = [
      await work.read(values.originsLayer, 'originsLayer'),
      await work.read(values.destinationsLayer, 'destinationsLayer'),
    ]
    const from = await stopsIn(work, origins, most)
    const to = await stopsIn(work, destinations, most)
    const { originsLayerRouteIDField: own, destinationsLayerRouteIDField: its } = values
    const pairs =
      own && its
        ? byKey(from, await keysIn(work, origins, own), to, await keysIn(work, destinations, its))
        : inOrder(from, to)
    const travelOptions = readTravel(work, values.travelMode)
    const answers = await connect(
      work,
      pairs.map(([a, b]) => [a.at, b.at]),
      travelOptions,
    )
    const routes = answers.flatMap((answer, index) => {
      const [a, b] = pairs[index]
      const { line, minutes, kilometres } = routeOf(answer, travelOptions)
      return answer.legs.length ? [[line, `${a.name} – ${b.name}`, minutes, kilometres, a.id, b.id]] : []
    })
    // One origin may have many destinations.
    const wanted = Math.max(from.length, pairs.length)
    if (routes.length < wanted)
      work.run.warn(`No route was found for ${wanted - routes.length} of ${wanted} locations.`)
    const routesLayer = await work.make({
      name: `Routes to ${destinations.name}`,
      geometryType: 'corvaneGeometryPolyline',
      fields: [...routeFields, ...ends],
      select: (
        values,
      ) => `SELECT ST_SetSRID(ST_GeomFromGeoJSON(one->0), 3857), one->>1, (one->>2)::float8, (one->>3)::float8, (one->>4)::int, (one->>5)::int
        FROM ${rowsFrom(values.add(JSON.stringify(routes), 'text'))} ORDER BY place`,
    })
    return { routesLayer }
  },
})

function inOrder(from: Stop[], to: Stop[]): [Stop, Stop][] {
  if (to.length === 1) return from.map((stop) => [stop, to[0]])
  if (from.length === 1) return to.map((stop) => [from[0], stop])
  if (from.length === to.length) return from.map((stop, index) => [stop, to[index]])
  throw new ServiceFault(400, 'Select the fields that match origins to destinations.')
}

function byKey(from: Stop[], own: Map<number, string>, to: Stop[], its: Map<number, string>): [Stop, Stop][] {
  const goals = new Map(to.map((stop) => [its.get(stop.id), stop]))
  return from.flatMap((stop): [Stop, Stop][] => {
    const goal = own.has(stop.id) && goals.get(own.get(stop.id))
    return goal ? [[stop, goal]] : []
  })
}

/** The values of a field, by the records' IDs. */
async function keysIn(work: Workspace, sheet: Sheet, name: string): Promise<Map<number, string>> {
  const field = findField(dataFields(sheet), name, 'RouteIDField')
  const rows = await work.select<{ id: number; key: string }>(
    sheet,
    `SELECT "OBJECTID" AS id, ${quote(field.name)}::text AS key FROM part WHERE ${quote(field.name)} IS NOT NULL`,
  )
  return new Map(rows.map(({ id, key }) => [id, key]))
}
