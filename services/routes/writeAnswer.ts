import { createHash } from 'node:crypto'
import metresOf from '../../rules/units/metresOf'
import type Database from '../database/Database'
import { streets } from '../database/town'
import type { Coordinates, GeometryJson, Kind } from '../geometry/json'
import { type Parameters, readFlag } from '../geometry/Operation'
import type { Reference } from '../geometry/references'
import { chooseLanguage } from '../languageOf'
import ServiceFault from '../ServiceFault'
import type { CostName } from './attributes'
import compress from './compress'
import maneuvers, { languages, type Maneuver } from './maneuvers'
import projectPoints from './projectPoints'
import { geometryIn } from './readFeatures'
import { isNotRefused, type RouteRequest } from './readRequest'
import type { Answer, StopState } from './solveRoute'

/** The status codes for stops in responses: 1 means that no street is nearby, and 3 that none nearby can be used. */
const statuses: Record<StopState, number> = { reached: 0, far: 1, closed: 3 }
const warning = 50
/** Changes when the streets change. */
const checksum = createHash('sha1').update(JSON.stringify(streets())).digest('hex').slice(0, 16)

/** A maneuver with its line in the coordinate system of the response. */
type Placed = Omit<Maneuver, 'line'> & { line: Coordinates[] }

/** Writes the requested parts of a route, in the requested coordinate system. */
export default async function writeAnswer(
  database: Database,
  request: RouteRequest,
  answer: Answer,
  problems: string[],
  parameters: Parameters,
): Promise<object> {
  const { stops, barriers, question, totals, network, out } = request
  const names = stops.map(({ name }) => name)
  const name = `${names[answer.legs[0].from]} - ${names[answer.legs.at(-1)!.to]}`
  const language = chooseLanguage([parameters.directionsLanguage ?? ''], languages)
  const told = maneuvers(answer.legs, names, language)
  const points = await projectPoints(
    database,
    told.flatMap(({ line }) => line),
    network,
    out,
  )
  const placed = told.map((one, index): Placed => ({ ...one, line: points.slice(2 * index, 2 * index + 2) }))
  const result: Record<string, unknown> = {}
  if (isNotRefused(parameters, 'returnDirections'))
    result.directions = [{ routeId: 1, routeName: name, ...directionsOf(placed, request, parameters) }]
  if (isNotRefused(parameters, 'returnRoutes')) {
    const impedance = question.travelOptions.impedance
    const attributes = {
      ObjectID: 1,
      Name: name,
      FirstStopID: answer.legs[0].from + 1,
      LastStopID: answer.legs.at(-1)!.to + 1,
      StopCount: answer.legs.length + 1,
      ...Object.fromEntries(totals.map((total) => [`Total_${total}`, sum(placed, total)])),
    }
    const geometry = lineOf(placed, impedance, parameters.outputLines)
    result.routes = featureSet(out, 'corvaneGeometryPolyline', [{ attributes, geometry }])
  }
  if (readFlag(parameters, 'returnStops')) {
    const features = answer.sequence.map(async (index, position) => ({
      geometry: await geometryIn(database, stops[index].feature, out),
      attributes: {
        ObjectID: index + 1,
        Name: names[index],
        RouteName: name,
        Sequence: position + 1,
        CurbApproach: stops[index].curb,
        Status: statuses[answer.states[index]],
      },
    }))
    result.stops = featureSet(out, 'corvaneGeometryPoint', await Promise.all(features))
  }
  for (const [kind, [flag, geometryType]] of Object.entries(barrierKinds)) {
    if (!readFlag(parameters, flag)) continue
    const features = barriers[kind as keyof typeof barriers].map(async (feature) => ({
      geometry: await geometryIn(database, feature, out),
      attributes: feature.attributes,
    }))
    result[kind] = featureSet(out, geometryType, await Promise.all(features))
  }
  result.messages = problems.map((description) => ({ type: warning, description }))
  return { ...result, checksum }
}

const barrierKinds: Record<keyof RouteRequest['barriers'], [flag: string, geometryType: Kind]> = {
  barriers: ['returnBarriers', 'corvaneGeometryPoint'],
  polylineBarriers: ['returnPolylineBarriers', 'corvaneGeometryPolyline'],
  polygonBarriers: ['returnPolygonBarriers', 'corvaneGeometryPolygon'],
}

function directionsOf(told: Placed[], { question, out }: RouteRequest, parameters: Parameters) {
  const { time } = question.travelOptions
  const unit = parameters.directionsLengthUnits || 'corvaneNAUMiles'
  const metres = metresOf(unit)
  if (!metres) throw new ServiceFault(400, `The parameter "directionsLengthUnits" can’t be "${unit}".`)
  const length = (some: Placed[]) => (sum(some, 'Kilometers') * 1000) / metres
  const [xs, ys] = [0, 1].map((axis) => told.flatMap(({ line }) => line.map((point) => point[axis])))
  const output = parameters.directionsOutputType
  // Rounds to centimeters, or to nearly the same in degrees.
  const factor = out.geographic ? 1e7 : 100
  return {
    summary: {
      totalLength: length(told),
      totalTime: sum(told, time),
      totalDriveTime: sum(told, time),
      envelope: {
        xmin: Math.min(...xs),
        ymin: Math.min(...ys),
        xmax: Math.max(...xs),
        ymax: Math.max(...ys),
        spatialReference: out.json,
      },
    },
    features:
      output === 'corvaneDOTSummaryOnly'
        ? []
        : told.map((one) => ({
            attributes: {
              length: length([one]),
              time: sum([one], time),
              text: one.text,
              maneuverType: one.type,
            },
            ...(output !== 'corvaneDOTInstructionsOnly' && {
              compressedGeometry: compress(one.line, factor),
            }),
            strings: one.streets.map((string) => ({ string, stringType: 'corvaneDSTStreetName' })),
          })),
  }
}

function sum(told: Placed[], name: CostName): number {
  return told.reduce((all, { counts }) => all + (counts[name] ?? 0), 0)
}

/** The route's line. With measures, each point includes the cost of getting there. */
function lineOf(told: Placed[], impedance: CostName, kind = ''): GeometryJson | { hasM: true } | undefined {
  if (kind === 'corvaneNAOutputLineNone') return
  const isStraight = kind === 'corvaneNAOutputLineStraight'
  let cost = 0
  const path: Coordinates[] = []
  for (const { type, line, counts } of told) {
    const [from, to] = [cost, cost + (counts[impedance] ?? 0)]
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

function featureSet(spatialReference: Reference, geometryType: Kind, features: object[]) {
  return { geometryType, spatialReference: spatialReference.json, features }
}
