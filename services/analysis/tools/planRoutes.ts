import { type Colour, line, marker, uniqueValues } from '../../catalog/symbols'
import { integer, text } from '../../database/fields'
import ServiceFault from '../../ServiceFault'
import { columnsIn, dataFields } from '../fields'
import { renamed } from '../readLayer'
import { network } from '../rights'
import { routeFields, routeOf } from '../routeLines'
import type Sheet from '../Sheet'
import shareStops from '../shareStops'
import tool, { layer } from '../tool'
import { readTravel, routerFor, rowsFrom, stopsIn, travelMode } from '../travel'

const mostStops = 2000
const mostPerRoute = 200
const stopFields = [text('ROUTE_NAME', 'Route', 250), integer('SEQUENCE', 'Stop number')]

/** Colors of routes: enough to tell neighboring routes apart. Further vehicles reuse them. */
const colours: Colour[] = [
  [31, 102, 176, 255],
  [214, 89, 18, 255],
  [38, 140, 70, 255],
  [196, 40, 88, 255],
  [122, 78, 178, 255],
  [140, 90, 40, 255],
  [0, 140, 150, 255],
  [200, 150, 0, 255],
  [90, 90, 100, 255],
  [220, 90, 170, 255],
]

/** Draws each vehicle's route and its stops in one color. */
function byRoute(names: string[], symbolOf: (colour: Colour) => object) {
  return uniqueValues(
    'ROUTE_NAME',
    names.map((name, index) => [name, name, symbolOf(colours[index % colours.length])]),
  )
}

function offStreets({ name }: Sheet): ServiceFault {
  return new ServiceFault(400, `"${name}" isn’t on any street.`)
}

export default tool({
  label: 'Plan Routes',
  description:
    'Divides stops among vehicles and finds the best order for each, along the streets of the sample town.',
  privileges: [network],
  inputs: {
    stopsLayer: layer('Stops to visit'),
    routeCount: { label: 'Number of vehicles', dataType: 'GPLong', value: 1 },
    maxStopsPerRoute: { label: 'Maximum stops per vehicle', dataType: 'GPLong', value: mostPerRoute },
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
  async run(values, work) {
    const { routeCount, maxStopsPerRoute } = values
    const input = await work.read(values.stopsLayer, 'stopsLayer')
    const stops = await stopsIn(work, input, mostStops)
    const startLayer = await work.read(values.startLayer, 'startLayer')
    const endLayer = values.endLayer ? await work.read(values.endLayer, 'endLayer') : undefined
    const [start] = await stopsIn(work, startLayer, 1)
    const [named] = endLayer ? await stopsIn(work, endLayer, 1) : []
    const end = named ?? (values.returnToStart ? start : undefined)
    if (!(routeCount >= 1 && routeCount <= 100 && maxStopsPerRoute >= 1 && maxStopsPerRoute <= mostPerRoute))
      throw new ServiceFault(
        400,
        `You can plan routes for up to 100 vehicles with up to ${mostPerRoute} stops each.`,
      )
    if (stops.length > routeCount * maxStopsPerRoute)
      throw new ServiceFault(400, `There are too few vehicles to visit all ${stops.length} stops.`)
    const travelOptions = readTravel(work, values.travelMode)
    const routes: unknown[] = []
    const names: string[] = []
    const assigned: unknown[] = []
    for (const [index, own] of shareStops(stops, start.at, routeCount).entries()) {
      work.run.signal.throwIfAborted()
      const all = [start, ...own, ...(end ? [end] : [])]
      const answer = await routerFor(work).solve({
        travelOptions,
        barriers: [],
        avoidsClosed: true,
        stops: all.map(({ at }) => ({ at, curb: 0 })),
        order: { keepsFirst: true, keepsLast: !!end },
        counts: ['Kilometers', travelOptions.time],
      })
      // A route that leaves out its depot is useless.
      if (answer.states[0] !== 'reached') throw offStreets(startLayer)
      if (endLayer && answer.states.at(-1) !== 'reached') throw offStreets(endLayer)
      const name = `Route ${index + 1}`
      const visited = answer.sequence.filter(
        (place) => answer.states[place] === 'reached' && all[place] !== start && all[place] !== end,
      )
      if (visited.length < own.length)
        work.run.warn(`Stops on ${name} that aren’t on any street: ${own.length - visited.length}.`)
      if (!answer.legs.length) {
        if (visited.length)
          work.run.warn(`No route was found for ${visited.length} of ${stops.length} stops.`)
        continue
      }
      const { line: way, minutes, kilometres } = routeOf(answer, travelOptions)
      names.push(name)
      routes.push([way, name, minutes, kilometres, visited.length])
      assigned.push(...visited.map((place, turn) => [all[place].id, name, turn + 1]))
    }
    if (!routes.length) throw new ServiceFault(400, 'No route was found to these stops.')
    const copied = dataFields(input)
    return {
      routesLayer: await work.make({
        name: `Routes to ${input.name}`,
        geometryType: 'corvaneGeometryPolyline',
        fields: [...routeFields, integer('STOPS', 'Stops')],
        renderer: byRoute(names, (colour) => line(colour, 3)),
        select: (
          values,
        ) => `SELECT ST_SetSRID(ST_GeomFromGeoJSON(one->0), 3857), one->>1, (one->>2)::float8, (one->>3)::float8, (one->>4)::int
          FROM ${rowsFrom(values.add(JSON.stringify(routes), 'text'))} ORDER BY place`,
      }),
      assignedStopsLayer: await work.make({
        name: `${input.name} by route`,
        geometryType: input.geometryType,
        fields: renamed([...copied, ...stopFields]),
        renderer: byRoute(names, (colour) => marker(colour, 8)),
        select: (values) => `SELECT input.shape${columnsIn('input', copied)}, one->>1, (one->>2)::int
          FROM ${rowsFrom(values.add(JSON.stringify(assigned), 'text'))} JOIN ${input.table} AS input ON input."OBJECTID" = (one->>0)::int ORDER BY place`,
      }),
    }
  },
})
