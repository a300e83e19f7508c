import addTo from '../../addTo'
import { quote } from '../../database/columns'
import { integer } from '../../database/fields'
import { findField } from '../../layers/parameters'
import ServiceFault from '../../ServiceFault'
import type AnalysisTable from '../AnalysisTable'
import { dataFields } from '../fields'
import { networkPrivilege } from '../privileges'
import { routeFields, routeOf } from '../routeLines'
import tool, { layer } from '../tool'
import { connect, getTravelOptions, rowsFrom, type Stop, stopsIn, travelMode } from '../travel'
import type Workspace from '../Workspace'

const maxLocations = 10_000
const idFields = [integer('FROM_ID', 'From'), integer('TO_ID', 'To')]

export default tool({
  label: 'Connect Origins to Destinations',
  description:
    'Finds the route from each origin to its destination along the streets of the sample town. Destinations are matched by ID or by their order in the list, unless there is only one.',
  privileges: [networkPrivilege],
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
  async run(values, workspace) {
    const [origins, destinations] = [
      await workspace.read(values.originsLayer, 'originsLayer'),
      await workspace.read(values.destinationsLayer, 'destinationsLayer'),
    ]
    const from = await stopsIn(workspace, origins, maxLocations)
    const to = await stopsIn(workspace, destinations, maxLocations)
    const { originsLayerRouteIDField: originField, destinationsLayerRouteIDField: destinationField } = values
    const pairs =
      originField && destinationField
        ? pairByKey(
            from,
            await keysIn(workspace, origins, originField),
            to,
            await keysIn(workspace, destinations, destinationField),
          )
        : pairByOrder(from, to)
    const travelOptions = getTravelOptions(workspace, values.travelMode)
    const solutions = await connect(
      workspace,
      pairs.map(([a, b]) => [a.at, b.at]),
      travelOptions,
    )
    const routes = solutions.flatMap((solution, index) => {
      const [a, b] = pairs[index]
      const { line, minutes, kilometers } = routeOf(solution, travelOptions)
      return solution.legs.length
        ? [[line, `${a.name} – ${b.name}`, minutes, kilometers, a.sourceId, b.sourceId]]
        : []
    })
    // One origin may have many destinations, and others none.
    const expected = pairs.length + from.length - new Set(pairs.map(([origin]) => origin)).size
    if (routes.length < expected)
      workspace.run.warn(`No route was found for ${expected - routes.length} of ${expected} locations.`)
    const routesLayer = await workspace.createTable({
      name: `Routes to ${destinations.name}`,
      geometryType: 'corvaneGeometryPolyline',
      fields: [...routeFields, ...idFields],
      select: (
        values,
      ) => `SELECT ST_SetSRID(ST_GeomFromGeoJSON(record->0), 3857), record->>1, (record->>2)::float8, (record->>3)::float8, (record->>4)::int, (record->>5)::int
        FROM ${rowsFrom(values.add(JSON.stringify(routes), 'text'))} ORDER BY index`,
    })
    return { routesLayer }
  },
})

function pairByOrder(from: Stop[], to: Stop[]): [Stop, Stop][] {
  if (to.length === 1) return from.map((stop) => [stop, to[0]])
  if (from.length === 1) return to.map((stop) => [from[0], stop])
  if (from.length === to.length) return from.map((stop, index) => [stop, to[index]])
  throw new ServiceFault(400, 'Select the fields that match origins to destinations.')
}

function pairByKey(
  from: Stop[],
  fromKeys: Map<number, string>,
  to: Stop[],
  toKeys: Map<number, string>,
): [Stop, Stop][] {
  const destinations = new Map<string | undefined, Stop[]>()
  for (const stop of to) addTo(destinations, toKeys.get(stop.id), stop)
  const pairs: [Stop, Stop][] = []
  for (const stop of from) {
    const matches = fromKeys.has(stop.id) && destinations.get(fromKeys.get(stop.id))
    for (const destination of matches || []) pairs.push([stop, destination])
    if (pairs.length > maxLocations)
      throw new ServiceFault(
        400,
        `More than ${maxLocations.toLocaleString('en')} pairs of locations have the same ID.`,
      )
  }
  return pairs
}

/** The values of a field, by the records' IDs. */
async function keysIn(
  workspace: Workspace,
  input: AnalysisTable,
  name: string,
): Promise<Map<number, string>> {
  const field = findField(dataFields(input), name, 'RouteIDField')
  const rows = await workspace.select<{ id: number; key: string }>(
    input,
    `SELECT "OBJECTID" AS id, ${quote(field.name)}::text AS key FROM part WHERE ${quote(field.name)} IS NOT NULL`,
  )
  return new Map(rows.map(({ id, key }) => [id, key]))
}
