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

/** Numbers that callers know a stop's fate by: it lies on no street, or on none that it may be reached by. */
const statuses: Record<StopState, number> = { reached: 0, far: 1, closed: 3 }
const warning = 50
/** Changes with the streets. */
const checksum = createHash('sha1').update(JSON.stringify(streets())).digest('hex').slice(0, 16)

/** A maneuver whose line lies on the caller's map. */
type Placed = Omit<Maneuver, 'line'> & { line: Coordinates[] }

/** What was asked for of a route, on the caller's map. */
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
  // Centimetres, or what is less of a degree.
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

/** The route's line; with measures, each point tells what the way to it cost. */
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
