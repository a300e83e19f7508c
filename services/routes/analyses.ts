import { contours } from 'd3-contour'
import type { CostName } from './attributes'
import Closures from './Closures'
import explore from './explore'
import type Network from './Network'
import type { Point, Spot } from './Network'
import solveRoute, { maxStopDistance, type RouteResult } from './solveRoute'
import Travel, { type TravelOptions } from './Travel'

export interface CostQuery {
  from: Point[]
  to: Point[]
  travelOptions: TravelOptions
}

/** The cost of the best route between every start and every destination. Infinite if there is none. */
export function measureCosts(network: Network, { from, to, travelOptions }: CostQuery): Float64Array[] {
  const travel = new Travel(network, travelOptions, new Closures(network, []))
  const goals = to.map((point) => spotsAt(travel, point))
  return from.map((point) => {
    const { costOf } = explore(travel, toStarts(spotsAt(travel, point)))
    return Float64Array.from(goals, (spots) => Math.min(...spots.map(costOf)))
  })
}

export interface ReachQuery {
  from: Point[]
  travelOptions: TravelOptions
  /** Costs, from lowest to highest. */
  breaks: number[]
  /** Whether all starts share one area. */
  mergesAreas: boolean
}

/** Multipolygon coordinates, by start and by break. */
export type ReachableAreas = number[][][][][][]

/** The cell size in units of web Mercator, small enough to distinguish blocks. */
const cellSize = 50
/** Locations within this many meters of a street belong to it. */
const maxStreetDistance = 75

/** The areas that can be reached within certain costs. */
export function measureReach(
  network: Network,
  { from, travelOptions, breaks, mergesAreas }: ReachQuery,
): ReachableAreas {
  const travel = new Travel(network, travelOptions, new Closures(network, []))
  const raster = rasterOf(network)
  const starts = from.map((point) => spotsAt(travel, point))
  return (mergesAreas ? [starts.flat()] : starts).map((spots) => {
    const { costOf } = explore(travel, toStarts(spots))
    const costs = raster.cells.map((cell) => Math.min(Number.POSITIVE_INFINITY, ...(cell ?? []).map(costOf)))
    return breaks.map((maxCost) => {
      // Limit the costs far beyond the edge, because they would pull the edge inward.
      const remaining = costs.map((cost) => maxCost - Math.min(cost, 1.5 * maxCost))
      const [{ coordinates }] = contours().size([raster.width, raster.height]).thresholds([0])(remaining)
      return coordinates.map((polygon) =>
        polygon.map((ring) =>
          ring.map(([x, y]) => [raster.west + x * cellSize, raster.south + y * cellSize]),
        ),
      )
    })
  })
}

/** Finds a separate route for each pair. */
export function connect(
  network: Network,
  { pairs, travelOptions }: { pairs: [Point, Point][]; travelOptions: TravelOptions },
): RouteResult[] {
  const travel = new Travel(network, travelOptions, new Closures(network, []))
  const options = { travelOptions, barriers: [], avoidsClosedStreets: true }
  const costNames: CostName[] = ['Kilometers', travelOptions.time]
  return pairs.map((pair) =>
    solveRoute(network, { ...options, costNames, stops: pair.map((point) => ({ point, curb: 0 })) }, travel),
  )
}

const toStarts = (spots: Spot[]) => spots.map((spot) => ({ ...spot, cost: 0 }))

function spotsAt(travel: Travel, point: Point): Spot[] {
  const found = travel.network.findNearest(point, (spot) => travel.isUsable(spot))
  return found && found.distance <= maxStopDistance ? found.spots : []
}

interface Raster {
  west: number
  south: number
  width: number
  height: number
  /** The positions on the nearest street for the center of each cell, in both directions. */
  cells: (Spot[] | undefined)[]
}

const rasters = new WeakMap<Network, Raster>()

function rasterOf(network: Network): Raster {
  const cached = rasters.get(network)
  if (cached) return cached
  const [xs, ys] = [0, 1].map((axis) => network.crossings.map((point) => point[axis]))
  const margin = maxStreetDistance / network.metersPerUnit + cellSize
  const [west, south] = [Math.min(...xs) - margin, Math.min(...ys) - margin]
  const width = Math.ceil((Math.max(...xs) + margin - west) / cellSize)
  const height = Math.ceil((Math.max(...ys) + margin - south) / cellSize)
  const cells = Array.from({ length: width * height }, (_, index) => {
    const center: Point = [
      west + ((index % width) + 0.5) * cellSize,
      south + (Math.floor(index / width) + 0.5) * cellSize,
    ]
    const found = network.findNearest(center, () => true)
    return found && found.distance <= maxStreetDistance ? found.spots.slice(0, 2) : undefined
  })
  const raster = { west, south, width, height, cells }
  rasters.set(network, raster)
  return raster
}
