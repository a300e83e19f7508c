import { createHash } from 'node:crypto'
import metersOf from '../../rules/units/metersOf'
import type Database from '../database/Database'
import { createStreets } from '../database/town'
import type { Coordinates, GeometryJson, Kind } from '../geometry/json'
import { type Parameters, readFlag } from '../geometry/Operation'
import type { SpatialReference } from '../geometry/references'
import { selectLanguage } from '../languageOf'
import ServiceFault from '../ServiceFault'
import type { CostName } from './attributes'
import compress from './compress'
import projectPoints from './projectPoints'
import { projectGeometry } from './readFeatures'
import { isNotFalse, type RouteRequest } from './readRequest'
import type { RouteResult, StopState } from './solveRoute'
import writeManeuvers, { languages, type Maneuver } from './writeManeuvers'

/** The status codes for stops in responses: 1 means that no street is nearby, and 3 that none nearby can be used. */
const statuses: Record<StopState, number> = { reached: 0, far: 1, closed: 3 }
const warningType = 50
/** Changes when the streets change. */
const checksum = createHash('sha1').update(JSON.stringify(createStreets())).digest('hex').slice(0, 16)

/** A maneuver with its line in the coordinate system of the response. */
type ProjectedManeuver = Omit<Maneuver, 'line'> & { line: Coordinates[] }

/** Writes the requested parts of a route, in the requested coordinate system. */
export default async function writeRoute(
  database: Database,
  request: RouteRequest,
  route: RouteResult,
  problems: string[],
  parameters: Parameters,
): Promise<object> {
  const { stops, barriers, query, totals, networkReference, outReference } = request
  const names = stops.map(({ name }) => name)
  const name = `${names[route.legs[0].from]} - ${names[route.legs.at(-1)!.to]}`
  const language = selectLanguage([parameters.directionsLanguage ?? ''], languages)
  const directions = writeManeuvers(route.legs, names, language)
  const points = await projectPoints(
    database,
    directions.flatMap(({ line }) => line),
    networkReference,
    outReference,
  )
  const projected = directions.map(
    (maneuver, index): ProjectedManeuver => ({ ...maneuver, line: points.slice(2 * index, 2 * index + 2) }),
  )
  const response: Record<string, unknown> = {}
  if (isNotFalse(parameters, 'returnDirections'))
    response.directions = [{ routeId: 1, routeName: name, ...directionsOf(projected, request, parameters) }]
  if (isNotFalse(parameters, 'returnRoutes')) {
    const impedance = query.travelOptions.impedance
    const attributes = {
      ObjectID: 1,
      Name: name,
      FirstStopID: route.legs[0].from + 1,
      LastStopID: route.legs.at(-1)!.to + 1,
      StopCount: route.legs.length + 1,
      ...Object.fromEntries(totals.map((costName) => [`Total_${costName}`, sum(projected, costName)])),
    }
    const geometry = lineOf(projected, impedance, parameters.outputLines)
    response.routes = featureSet(outReference, 'corvaneGeometryPolyline', [{ attributes, geometry }])
  }
  if (readFlag(parameters, 'returnStops')) {
    const features = route.sequence.map(async (index, position) => ({
      geometry: await projectGeometry(database, stops[index].feature, outReference),
      attributes: {
        ObjectID: index + 1,
        Name: names[index],
        RouteName: name,
        Sequence: position + 1,
        CurbApproach: stops[index].curb,
        Status: statuses[route.states[index]],
      },
    }))
    response.stops = featureSet(outReference, 'corvaneGeometryPoint', await Promise.all(features))
  }
  for (const [kind, [flag, geometryType]] of Object.entries(barrierKinds)) {
    if (!readFlag(parameters, flag)) continue
    const features = barriers[kind as keyof typeof barriers].map(async (feature) => ({
      geometry: await projectGeometry(database, feature, outReference),
      attributes: feature.attributes,
    }))
    response[kind] = featureSet(outReference, geometryType, await Promise.all(features))
  }
  response.messages = problems.map((description) => ({ type: warningType, description }))
  return { ...response, checksum }
}

const barrierKinds: Record<keyof RouteRequest['barriers'], [flag: string, geometryType: Kind]> = {
  barriers: ['returnBarriers', 'corvaneGeometryPoint'],
  polylineBarriers: ['returnPolylineBarriers', 'corvaneGeometryPolyline'],
  polygonBarriers: ['returnPolygonBarriers', 'corvaneGeometryPolygon'],
}

function directionsOf(
  directions: ProjectedManeuver[],
  { query, outReference }: RouteRequest,
  parameters: Parameters,
) {
  const { time } = query.travelOptions
  const unit = parameters.directionsLengthUnits || 'corvaneNAUMiles'
  const metersPerUnit = metersOf(unit)
  if (!metersPerUnit) throw new ServiceFault(400, `The parameter "directionsLengthUnits" can’t be "${unit}".`)
  const lengthOf = (steps: ProjectedManeuver[]) => (sum(steps, 'Kilometers') * 1000) / metersPerUnit
  const [xs, ys] = [0, 1].map((axis) => directions.flatMap(({ line }) => line.map((point) => point[axis])))
  const outputType = parameters.directionsOutputType
  // Rounds to centimeters, or to nearly the same in degrees.
  const factor = outReference.geographic ? 1e7 : 100
  return {
    summary: {
      totalLength: lengthOf(directions),
      totalTime: sum(directions, time),
      totalDriveTime: sum(directions, time),
      envelope: {
        xmin: Math.min(...xs),
        ymin: Math.min(...ys),
        xmax: Math.max(...xs),
        ymax: Math.max(...ys),
        spatialReference: outReference.json,
      },
    },
    features:
      outputType === 'corvaneDOTSummaryOnly'
        ? []
        : directions.map((maneuver) => ({
            attributes: {
              length: lengthOf([maneuver]),
              time: sum([maneuver], time),
              text: maneuver.text,
              maneuverType: maneuver.type,
            },
            ...(outputType !== 'corvaneDOTInstructionsOnly' && {
              compressedGeometry: compress(maneuver.line, factor),
            }),
            strings: maneuver.streets.map((string) => ({ string, stringType: 'corvaneDSTStreetName' })),
          })),
  }
}

function sum(directions: ProjectedManeuver[], name: CostName): number {
  return directions.reduce((total, { costs }) => total + (costs[name] ?? 0), 0)
}

/** The route's line. With measures, each point includes the cost of getting there. */
function lineOf(
  directions: ProjectedManeuver[],
  impedance: CostName,
  kind = '',
): GeometryJson | { hasM: true } | undefined {
  if (kind === 'corvaneNAOutputLineNone') return
  const isStraight = kind === 'corvaneNAOutputLineStraight'
  let cost = 0
  const path: Coordinates[] = []
  for (const { type, line, costs } of directions) {
    const [from, to] = [cost, cost + (costs[impedance] ?? 0)]
    cost = to
    if (isStraight && !/Depart|Stop/.test(type)) continue
    line.forEach(([x, y], index) => {
      const last = path.at(-1)
      if (last?.[0] !== x || last[1] !== y) path.push([x, y, index ? to : from])
    })
  }
  if (kind === 'corvaneNAOutputLineTrueShapeWithMeasure') return { hasM: true, paths: [path] }
  return { paths: [path.map(([x, y]) => [x, y])] }
}

function featureSet(spatialReference: SpatialReference, geometryType: Kind, features: object[]) {
  return { geometryType, spatialReference: spatialReference.json, features }
}
