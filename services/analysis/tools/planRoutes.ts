import { type Color, line, marker, uniqueValues } from '../../catalog/symbols'
import { integer, text } from '../../database/fields'
import ServiceFault from '../../ServiceFault'
import type AnalysisTable from '../AnalysisTable'
import divideStops from '../divideStops'
import { columnsIn, dataFields } from '../fields'
import { networkPrivilege } from '../privileges'
import { withColumnNames } from '../readLayer'
import { routeFields, routeOf } from '../routeLines'
import tool, { layer } from '../tool'
import { getTravelOptions, routerFor, rowsFrom, stopsIn, travelMode } from '../travel'

const maxStops = 2000
const maxPerRoute = 200
const stopFields = [text('ROUTE_NAME', 'Route', 250), integer('SEQUENCE', 'Stop number')]

/**
 * People with color blindness can tell the routes apart, too, and none looks like a selected one, which is cyan. Further
 * vehicles reuse the colors.
 */
const colors: Color[] = [
  [17, 102, 187, 255],
  [221, 170, 17, 255],
  [170, 17, 34, 255],
  [170, 136, 255, 255],
  [0, 153, 119, 255],
  [119, 34, 102, 255],
  [187, 102, 0, 255],
  [255, 119, 170, 255],
  [68, 0, 204, 255],
  [136, 187, 119, 255],
]

/** Draws each vehicle's route and its stops in one color. */
function colorByRoute(names: string[], symbolOf: (color: Color) => object, field = 'ROUTE_NAME') {
  return uniqueValues(
    field,
    names.map((name, index) => [name, name, symbolOf(colors[index % colors.length])]),
  )
}

function offStreetFault({ name }: AnalysisTable): ServiceFault {
  return new ServiceFault(400, `"${name}" isn’t on any street.`)
}

export default tool({
  label: 'Plan Routes',
  description:
    'Divides stops among vehicles and finds the best order for each, along the streets of the sample town.',
  privileges: [networkPrivilege],
  inputs: {
    stopsLayer: layer('Stops to visit'),
    routeCount: { label: 'Number of vehicles', dataType: 'GPLong', value: 1 },
    maxStopsPerRoute: { label: 'Maximum stops per vehicle', dataType: 'GPLong', value: maxPerRoute },
    startLayer: layer('Start location'),
    endLayer: {
      ...layer('End location'),
      description: 'If you select none, vehicles return to the start or end at their last stop.',
      optional: true,
    },
    returnToStart: { label: 'Return to start', dataType: 'GPBoolean', value: true },
    travelMode,
  },
  outputs: { routesLayer: 'Routes', assignedStopsLayer: 'Stops with their routes' },
  async run(values, workspace) {
    const { routeCount, maxStopsPerRoute } = values
    const input = await workspace.read(values.stopsLayer, 'stopsLayer')
    const stops = await stopsIn(workspace, input, maxStops)
    const startLayer = await workspace.read(values.startLayer, 'startLayer')
    const endLayer = values.endLayer ? await workspace.read(values.endLayer, 'endLayer') : undefined
    const [start] = await stopsIn(workspace, startLayer, 1)
    const [endStop] = endLayer ? await stopsIn(workspace, endLayer, 1) : []
    const end = endStop ?? (values.returnToStart ? start : undefined)
    if (!(routeCount >= 1 && routeCount <= 100 && maxStopsPerRoute >= 1 && maxStopsPerRoute <= maxPerRoute))
      throw new ServiceFault(
        400,
        `You can plan routes for up to 100 vehicles with up to ${maxPerRoute} stops each.`,
      )
    if (stops.length > routeCount * maxStopsPerRoute)
      throw new ServiceFault(400, `There are too few vehicles to visit all ${stops.length} stops.`)
    const travelOptions = getTravelOptions(workspace, values.travelMode)
    const routes: unknown[] = []
    const names: string[] = []
    const assigned: unknown[] = []
    for (const [index, routeStops] of divideStops(stops, start.at, routeCount).entries()) {
      workspace.run.signal.throwIfAborted()
      const itinerary = [start, ...routeStops, ...(end ? [end] : [])]
      const solution = await routerFor(workspace).solve({
        travelOptions,
        barriers: [],
        avoidsClosedStreets: true,
        stops: itinerary.map(({ at }) => ({ point: at, curb: 0 })),
        order: { keepsFirst: true, keepsLast: !!end },
        costNames: ['Kilometers', travelOptions.time],
      })
      // A route that leaves out its depot is useless.
      if (solution.states[0] !== 'reached') throw offStreetFault(startLayer)
      if (endLayer && solution.states.at(-1) !== 'reached') throw offStreetFault(endLayer)
      const name = `Route ${index + 1}`
      const visited = solution.sequence.filter(
        (stopIndex) =>
          solution.states[stopIndex] === 'reached' &&
          itinerary[stopIndex] !== start &&
          itinerary[stopIndex] !== end,
      )
      if (visited.length < routeStops.length)
        workspace.run.warn(
          `Stops on ${name} that aren’t on any street: ${routeStops.length - visited.length}.`,
        )
      if (!solution.legs.length) {
        if (visited.length)
          workspace.run.warn(`No route was found for ${visited.length} of ${stops.length} stops.`)
        continue
      }
      const { line: routeLine, minutes, kilometers } = routeOf(solution, travelOptions)
      names.push(name)
      routes.push([routeLine, name, minutes, kilometers, visited.length])
      assigned.push(...visited.map((stopIndex, position) => [itinerary[stopIndex].id, name, position + 1]))
    }
    if (!routes.length) throw new ServiceFault(400, 'No route was found to these stops.')
    const copied = dataFields(input)
    const fields = withColumnNames([...copied, ...stopFields])
    // If the stops are an earlier result, they already have a field "ROUTE_NAME".
    const [{ name: routeField }] = fields.slice(copied.length)
    return {
      routesLayer: await workspace.createTable({
        name: `Routes to ${input.name}`,
        geometryType: 'corvaneGeometryPolyline',
        fields: [...routeFields, integer('STOPS', 'Stops')],
        renderer: colorByRoute(names, (color) => line(color, 3)),
        select: (
          values,
        ) => `SELECT ST_SetSRID(ST_GeomFromGeoJSON(record->0), 3857), record->>1, (record->>2)::float8, (record->>3)::float8, (record->>4)::int
          FROM ${rowsFrom(values.add(JSON.stringify(routes), 'text'))} ORDER BY index`,
      }),
      assignedStopsLayer: await workspace.createTable({
        name: `${input.name} by route`,
        geometryType: input.geometryType,
        fields,
        renderer: colorByRoute(names, (color) => marker(color, 8), routeField),
        select: (values) => `SELECT input.shape${columnsIn('input', copied)}, record->>1, (record->>2)::int
          FROM ${rowsFrom(values.add(JSON.stringify(assigned), 'text'))} JOIN ${input.table} AS input ON input."OBJECTID" = (record->>0)::int ORDER BY index`,
      }),
    }
  },
})
