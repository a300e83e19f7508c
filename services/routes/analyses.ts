import { contours } from 'd3-contour'
import type { CostName } from './attributes'
import Closures from './Closures'
import explore from './explore'
import type Network from './Network'
import type { Point, Spot } from './Network'
import solveRoute, { type Answer, reach } from './solveRoute'
import Travel, { type TravelOptions } from './Travel'

export interface CostQuestion {
  from: Point[]
  to: Point[]
  travelOptions: TravelOptions
}

/** The cost of the best route between every start and every destination. Infinite if there is none. */
export function measureWays(network: Network, { from, to, travelOptions }: CostQuestion): Float64Array[] {
  const travel = new Travel(network, travelOptions, new Closures(network, []))
  const goals = to.map((point) => spotsAt(travel, point))
  return from.map((point) => {
    const { costOf } = explore(travel, fresh(spotsAt(travel, point)))
    return Float64Array.from(goals, (spots) => Math.min(...spots.map(costOf)))
  })
}

export interface ReachQuestion {
  from: Point[]
  travelOptions: TravelOptions
  /** Costs, from lowest to highest. */
  breaks: number[]
  /** Whether all starts share one area. */
  isCommon: boolean
}

/** Multipolygon coordinates, by start and by break. */
export type Reaches = number[][][][][][]

/** The cell size in units of web Mercator, small enough to distinguish blocks. */
const cell = 50
/** Places within this many meters of a street belong to it. */
const beside = 75

/** The areas that can be reached within certain costs. */
export function measureReach(
  network: Network,
  { from, travelOptions, breaks, isCommon }: ReachQuestion,
): Reaches {
  const travel = new Travel(network, travelOptions, new Closures(network, []))
  const raster = rasterOf(network)
  const starts = from.map((point) => spotsAt(travel, point))
  return (isCommon ? [starts.flat()] : starts).map((spots) => {
    const { costOf } = explore(travel, fresh(spots))
    const costs = raster.cells.map((cell) => Math.min(Number.POSITIVE_INFINITY, ...(cell ?? []).map(costOf)))
    return breaks.map((most) => {
      // Limit the costs far beyond the edge, because they would pull the edge inward.
      const left = costs.map((cost) => most - Math.min(cost, 1.5 * most))
      const [{ coordinates }] = contours().size([raster.width, raster.height]).thresholds([0])(left)
      return coordinates.map((polygon) =>
        polygon.map((ring) => ring.map(([x, y]) => [raster.west + x * cell, raster.south + y * cell])),
      )
    })
  })
}

/** Finds a separate route for each pair. */
export function connect(
  network: Network,
  { pairs, travelOptions }: { pairs: [Point, Point][]; travelOptions: TravelOptions },
): Answer[] {
  const travel = new Travel(network, travelOptions, new Closures(network, []))
  const how = { travelOptions, barriers: [], avoidsClosed: true }
  const counts: CostName[] = ['Kilometers', travelOptions.time]
  return pairs.map((pair) =>
    solveRoute(network, { ...how, counts, stops: pair.map((at) => ({ at, curb: 0 })) }, travel),
  )
}

const fresh = (spots: Spot[]) => spots.map((spot) => ({ ...spot, cost: 0 }))

function spotsAt(travel: Travel, point: Point): Spot[] {
  const found = travel.network.find(point, (spot) => travel.mayBeAt(spot))
  return found && found.distance <= reach ? found.spots : []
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
  const known = rasters.get(network)
  if (known) return known
  const [xs, ys] = [0, 1].map((axis) => network.crossings.map((point) => point[axis]))
  const margin = beside / network.scale + cell
  const [west, south] = [Math.min(...xs) - margin, Math.min(...ys) - margin]
  const width = Math.ceil((Math.max(...xs) + margin - west) / cell)
  const height = Math.ceil((Math.max(...ys) + margin - south) / cell)
  const cells = Array.from({ length: width * height }, (_, index) => {
    const middle: Point = [
      west + ((index % width) + 0.5) * cell,
      south + (Math.floor(index / width) + 0.5) * cell,
    ]
    const found = network.find(middle, () => true)
    return found && found.distance <= beside ? found.spots.slice(0, 2) : undefined
  })
  const raster = { west, south, width, height, cells }
  rasters.set(network, raster)
  return raster
}
