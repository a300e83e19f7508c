import type Database from '../database/Database'
import { type Parameters, readFlag } from '../geometry/Operation'
import { type Reference, readReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import type { CostName } from './attributes'
import type { Barrier } from './Closures'
import { countCorners, type Feature, geometryIn, readFeatures } from './readFeatures'
import readTravelOptions, { readCost } from './readTravelOptions'
import type { CurbApproach, Question } from './solveRoute'

/** The maximum number of features of each type in a request. */
export const limits = {
  Route_MaxStops: 50,
  Route_MaxPointBarriers: 250,
  Route_MaxPolylineBarriers: 250,
  Route_MaxPolygonBarriers: 250,
}

/** The limit for the vertices of all barriers, which are compared with every street. */
const mostCorners = 10_000

export interface Stop {
  name: string
  curb: CurbApproach
  feature: Feature
}

export interface RouteRequest {
  stops: Stop[]
  barriers: Record<'barriers' | 'polylineBarriers' | 'polygonBarriers', Feature[]>
  question: Question
  /** The costs in the route's totals. */
  totals: CostName[]
  /** The coordinate systems of the network and of the response. */
  network: Reference
  out: Reference
}

export default async function readRequest(database: Database, parameters: Parameters): Promise<RouteRequest> {
  const given = readFeatures(parameters, 'stops', limits.Route_MaxStops)
  const stops = given.features.map(stopOf)
  if (!stops.length) throw new ServiceFault(400, 'The parameter "stops" is missing.')
  const barriers = {
    barriers: readFeatures(parameters, 'barriers', limits.Route_MaxPointBarriers).features,
    polylineBarriers: readFeatures(parameters, 'polylineBarriers', limits.Route_MaxPolylineBarriers).features,
    polygonBarriers: readFeatures(parameters, 'polygonBarriers', limits.Route_MaxPolygonBarriers).features,
  }
  if (countCorners(Object.values(barriers).flat()) > mostCorners)
    throw new ServiceFault(400, `All barriers together can have up to ${mostCorners} vertices.`)
  const network = await readReference(database, '102100')
  const out = await readReference(database, parameters.outSR || '102100', 'outSR')
  const travelOptions = readTravelOptions(parameters)
  const totals = readTotals(parameters.accumulateAttributeNames, [
    travelOptions.impedance,
    travelOptions.time,
  ])
  const question: Question = {
    stops: await Promise.all(
      stops.map(async ({ feature, curb }) => {
        const place = await geometryIn(database, feature, network)
        return { curb, at: place && 'x' in place ? [Number(place.x), Number(place.y)] : undefined }
      }),
    ),
    barriers: await Promise.all(
      Object.values(barriers)
        .flat()
        .map((feature) => readBarrier(database, feature, network)),
    ),
    travelOptions,
    avoidsClosed: given.doNotLocateOnRestrictedElements,
    counts: [...new Set<CostName>([...totals, travelOptions.time, 'Kilometers'])],
    order: readFlag(parameters, 'findBestSequence')
      ? {
          keepsFirst: isNotRefused(parameters, 'preserveFirstStop'),
          keepsLast: isNotRefused(parameters, 'preserveLastStop'),
        }
      : undefined,
  }
  return { stops, barriers, question, totals, network, out }
}

/** A flag that is set unless the request contains "false". */
export function isNotRefused(parameters: Parameters, name: string): boolean {
  return parameters[name]?.toLowerCase() !== 'false'
}

function stopOf(feature: Feature, index: number): Stop {
  const { Name, CurbApproach } = feature.attributes
  const curb = [1, 2, 3].includes(Number(CurbApproach)) ? (Number(CurbApproach) as CurbApproach) : 0
  return { name: String(Name ?? '') || `Location ${index + 1}`, curb, feature }
}

async function readBarrier(database: Database, feature: Feature, network: Reference): Promise<Barrier> {
  const geometry = await geometryIn(database, feature, network)
  if (!geometry) throw new ServiceFault(400, 'A barrier has no geometry.')
  return 'x' in geometry ? { point: [Number(geometry.x), Number(geometry.y)] } : (geometry as Barrier)
}

/** Without a list, all relevant costs are totaled. With an empty one, only the impedance is. */
function readTotals(names: string | undefined, [impedance, time]: CostName[]): CostName[] {
  const wanted = names?.split(',').filter((name) => name.trim()) ?? [time, 'Miles', 'Kilometers']
  return [
    ...new Set([impedance, ...wanted.map((name) => readCost('accumulateAttributeNames', name, impedance))]),
  ]
}
