import type Database from '../database/Database'
import { type Parameters, readFlag } from '../geometry/Operation'
import { readSpatialReference, type SpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import type { CostName } from './attributes'
import type { Barrier } from './Closures'
import { countVertices, type Feature, projectGeometry, readFeatures } from './readFeatures'
import readTravelOptions, { readCostName } from './readTravelOptions'
import type { CurbApproach, RouteQuery } from './solveRoute'

/** The maximum number of features of each type in a request. */
export const limits = {
  Route_MaxStops: 50,
  Route_MaxPointBarriers: 250,
  Route_MaxPolylineBarriers: 250,
  Route_MaxPolygonBarriers: 250,
}

/** The limit for the vertices of all barriers, which are compared with every street. */
const maxVertices = 10_000

export interface Stop {
  name: string
  curb: CurbApproach
  feature: Feature
}

export interface RouteRequest {
  stops: Stop[]
  barriers: Record<'barriers' | 'polylineBarriers' | 'polygonBarriers', Feature[]>
  query: RouteQuery
  /** The costs in the route's totals. */
  totals: CostName[]
  /** The coordinate systems of the network and of the response. */
  networkReference: SpatialReference
  outReference: SpatialReference
}

export default async function readRequest(database: Database, parameters: Parameters): Promise<RouteRequest> {
  const stopList = readFeatures(parameters, 'stops', limits.Route_MaxStops)
  const stops = stopList.features.map(stopOf)
  if (!stops.length) throw new ServiceFault(400, 'The parameter "stops" is missing.')
  const barriers = {
    barriers: readFeatures(parameters, 'barriers', limits.Route_MaxPointBarriers).features,
    polylineBarriers: readFeatures(parameters, 'polylineBarriers', limits.Route_MaxPolylineBarriers).features,
    polygonBarriers: readFeatures(parameters, 'polygonBarriers', limits.Route_MaxPolygonBarriers).features,
  }
  if (countVertices(Object.values(barriers).flat()) > maxVertices)
    throw new ServiceFault(400, `All barriers together can have up to ${maxVertices} vertices.`)
  const networkReference = await readSpatialReference(database, '102100')
  const outReference = await readSpatialReference(database, parameters.outSR || '102100', 'outSR')
  const travelOptions = readTravelOptions(parameters)
  const totals = readTotals(parameters.accumulateAttributeNames, [
    travelOptions.impedance,
    travelOptions.time,
  ])
  const query: RouteQuery = {
    stops: await Promise.all(
      stops.map(async ({ feature, curb }) => {
        const point = await projectGeometry(database, feature, networkReference)
        return { curb, point: point && 'x' in point ? [Number(point.x), Number(point.y)] : undefined }
      }),
    ),
    barriers: await Promise.all(
      Object.values(barriers)
        .flat()
        .map((feature) => readBarrier(database, feature, networkReference)),
    ),
    travelOptions,
    avoidsClosedStreets: stopList.doNotLocateOnRestrictedElements,
    costNames: [...new Set<CostName>([...totals, travelOptions.time, 'Kilometers'])],
    order: readFlag(parameters, 'findBestSequence')
      ? {
          keepsFirst: isNotFalse(parameters, 'preserveFirstStop'),
          keepsLast: isNotFalse(parameters, 'preserveLastStop'),
        }
      : undefined,
  }
  return { stops, barriers, query, totals, networkReference, outReference }
}

/** A flag that is set unless the request contains "false". */
export function isNotFalse(parameters: Parameters, name: string): boolean {
  return parameters[name]?.toLowerCase() !== 'false'
}

function stopOf(feature: Feature, index: number): Stop {
  const { Name, CurbApproach } = feature.attributes
  const curb = [1, 2, 3].includes(Number(CurbApproach)) ? (Number(CurbApproach) as CurbApproach) : 0
  return { name: String(Name ?? '') || `Location ${index + 1}`, curb, feature }
}

async function readBarrier(
  database: Database,
  feature: Feature,
  networkReference: SpatialReference,
): Promise<Barrier> {
  const geometry = await projectGeometry(database, feature, networkReference)
  if (!geometry) throw new ServiceFault(400, 'A barrier has no geometry.')
  return 'x' in geometry ? { point: [Number(geometry.x), Number(geometry.y)] } : (geometry as Barrier)
}

/** Without a list, all relevant costs are totaled. With an empty one, only the impedance is. */
function readTotals(names: string | undefined, [impedance, time]: CostName[]): CostName[] {
  const requested = names?.split(',').filter((name) => name.trim()) ?? [time, 'Miles', 'Kilometers']
  return [
    ...new Set([
      impedance,
      ...requested.map((name) => readCostName('accumulateAttributeNames', name, impedance)),
    ]),
  ]
}
