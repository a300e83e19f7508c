import type { CostName, Turn } from './attributes'
import Closures, { type Barrier } from './Closures'
import explore, { type SearchResult, type Start } from './explore'
import findBestOrder from './findBestOrder'
import type Network from './Network'
import type { NearestPoint, Point, Spot } from './Network'
import Travel, { type TravelOptions, turnBetween } from './Travel'

/**
 * How a vehicle arrives at a stop: with the stop on either side (0), on its right (1), on its left (2), or on either
 * side without a U-turn (3).
 */
export type CurbApproach = 0 | 1 | 2 | 3

export interface RouteQuery {
  /** Some stops have no location. */
  stops: { point?: Point; curb: CurbApproach }[]
  barriers: Barrier[]
  travelOptions: TravelOptions
  /** Set if the stops may be put into their best order. */
  order?: { keepsFirst: boolean; keepsLast: boolean }
  /** Whether stops on closed streets are moved to the nearest open one. */
  avoidsClosedStreets: boolean
  /** What to measure along the route. */
  costNames: CostName[]
}

export type StopState = 'reached' | 'far' | 'closed'
export type CostValues = Partial<Record<CostName, number>>

/** A part of the route without a turn. */
export interface Move {
  street: string
  turn: Turn
  heading: number
  line: [Point, Point]
  costs: CostValues
}

export interface Leg {
  /** Indexes in the list of stops. */
  from: number
  to: number
  /** The positions of these two stops on the streets. */
  begin: Point
  end: Point
  /** The side of the street that the stop is on when the vehicle arrives. */
  side?: 'left' | 'right'
  moves: Move[]
}

export interface RouteResult {
  states: StopState[]
  /** The indexes of all stops in the order of the route. Those that can't be reached keep their positions. */
  sequence: number[]
  legs: Leg[]
  /** Two stops without a route from the first to the second. */
  disconnected?: [from: number, to: number]
}

/** The maximum distance from a stop to its street, in meters. */
export const maxStopDistance = 500
/** Stops within this many meters of the centerline are on the street itself. */
const centerlineTolerance = 1

interface LocatedStop extends NearestPoint {
  index: number
  point: Point
  curb: CurbApproach
}

/** Finds the best route through the stops. */
export default function solveRoute(
  network: Network,
  query: RouteQuery,
  travel = new Travel(network, query.travelOptions, new Closures(network, query.barriers)),
): RouteResult {
  const isUsable = (spot: Spot) => travel.isUsable(spot)
  const states: StopState[] = []
  const located: LocatedStop[] = []
  query.stops.forEach(({ point, curb }, index) => {
    const found = point && network.findNearest(point, query.avoidsClosedStreets ? isUsable : () => true)
    states[index] = 'far'
    if (!found || found.distance > maxStopDistance) return
    const spots = found.spots.filter((spot) => isUsable(spot) && isOnRequiredSide(network, spot, point, curb))
    states[index] = spots.length ? 'reached' : 'closed'
    if (spots.length) located.push({ ...found, spots, index, point, curb })
  })
  const ordered = query.order ? sortStops(travel, located, query.order) : located
  const nextStops = ordered.values()
  const sequence = states.map((state, index) => (state === 'reached' ? nextStops.next().value!.index : index))
  if (ordered.length < 2) return { states, sequence, legs: [] }
  const paths = findPaths(travel, ordered)
  if (typeof paths === 'number') {
    const disconnected = [ordered[paths].index, ordered[paths + 1].index] as [number, number]
    return { states, sequence, legs: [], disconnected }
  }
  return { states, sequence, legs: legsOf(travel, ordered, paths, query.costNames) }
}

function sortStops(
  travel: Travel,
  stops: LocatedStop[],
  ends: NonNullable<RouteQuery['order']>,
): LocatedStop[] {
  const costs = stops.map(({ spots }) => {
    const searchResult = explore(travel, spots.map(toStart))
    return stops.map((stop) => Math.min(...stop.spots.map(searchResult.costOf)))
  })
  return findBestOrder(costs, ends).map((index) => stops[index])
}

const toStart = (spot: Spot): Start => ({ ...spot, cost: 0 })

/** Whether the stop is on the side where the vehicle has to stop. */
function isOnRequiredSide(network: Network, spot: Spot, point: Point, curb: CurbApproach): boolean {
  const side = curb === 1 ? 'right' : curb === 2 ? 'left' : undefined
  return !side || (sideOf(network, spot, point) ?? side) === side
}

function sideOf(network: Network, { way }: Spot, [x, y]: Point): 'left' | 'right' | undefined {
  const [[ax, ay], [bx, by]] = network.endsOf(way)
  const offset = ((bx - ax) * (y - ay) - (by - ay) * (x - ax)) / Math.hypot(bx - ax, by - ay)
  if (Math.abs(offset) * network.metersPerUnit < centerlineTolerance) return
  return offset > 0 ? 'left' : 'right'
}

interface Path {
  from: Spot
  to: Spot
  ways: number[]
}

/**
 * The paths between the stops in their order, or the index of a stop without a route to the next one. The direction of
 * arrival affects how the route continues, so all directions are followed to the last stop before one is selected.
 */
function findPaths(travel: Travel, stops: LocatedStop[]): Path[] | number {
  interface Departure extends Start {
    /** The index of the arrival in the stop's `spots`. */
    arrival: number
  }
  const steps: { departures: Departure[]; searchResult: SearchResult }[] = []
  let departures = stops[0].spots.map((spot, arrival): Departure => ({ ...toStart(spot), arrival }))
  for (let index = 1; index < stops.length; index++) {
    const searchResult = explore(travel, departures, stops[index].spots)
    steps.push({ departures, searchResult })
    const { spots, curb } = stops[index]
    const arrivals = spots
      .map((spot, arrival): Departure => ({ ...spot, cost: searchResult.costOf(spot), arrival }))
      // Vehicles arrive at a crossing on the ways that lead there. Turning is part of the next leg.
      .filter(({ fraction, cost }) => fraction > 0 && cost < Number.POSITIVE_INFINITY)
    if (!arrivals.length) return index - 1
    const uTurns = arrivals.map(
      (arrivalSpot): Departure => ({
        ...arrivalSpot,
        ...travel.network.opposite(arrivalSpot),
        cost: arrivalSpot.cost + travel.effortOfUTurn(arrivalSpot.way),
      }),
    )
    departures = curb === 0 ? [...arrivals, ...uTurns] : arrivals
  }
  const paths: Path[] = []
  let arrival = departures.reduce((best, departure) =>
    departure.cost < best.cost ? departure : best,
  ).arrival
  for (let index = steps.length; index > 0; index--) {
    const { departures, searchResult } = steps[index - 1]
    const to = stops[index].spots[arrival]
    const { start, ways } = searchResult.pathTo(to)
    paths.unshift({ from: departures[start], to, ways })
    arrival = departures[start].arrival
  }
  return paths
}

function legsOf(travel: Travel, stops: LocatedStop[], paths: Path[], costNames: CostName[]): Leg[] {
  let previousWay: number | undefined
  return paths.map((path, index) => {
    const moves = movesOf(travel, path, costNames, previousWay)
    previousWay = path.ways.at(-1)
    const [from, to] = [stops[index], stops[index + 1]]
    const side = sideOf(travel.network, path.to, to.point)
    return { from: from.index, to: to.index, begin: from.position, end: to.position, side, moves }
  })
}

/** Combines ways that go straight along the same street into one move. */
function movesOf(
  travel: Travel,
  { from, to, ways }: Path,
  costNames: CostName[],
  previousWay?: number,
): Move[] {
  const { network } = travel
  const moves: Move[] = []
  /** The costs of turns, which are added to the next move. */
  let pendingCosts: CostValues = {}
  let turn: Turn = 'straight'
  ways.forEach((way, index) => {
    const previous = index ? ways[index - 1] : previousWay
    if (previous !== undefined) {
      pendingCosts = addCosts(costNames, pendingCosts, (name) => travel.costOfTurn(previous, way, name))
      if (previous !== way) turn = turnBetween(network.ways[previous], network.ways[way])
    }
    const begin = index ? 0 : from.fraction
    const end = index < ways.length - 1 ? 1 : to.fraction
    const { street, heading, meters } = network.ways[way]
    if ((end - begin) * meters < 0.01) return
    const wayCosts = addCosts(costNames, pendingCosts, (name) => (end - begin) * travel.costOf(way, name))
    pendingCosts = {}
    const current = moves.at(-1)
    const endPoint = network.positionOf({ way, fraction: end })
    if (current && turn === 'straight' && current.street === street.name) {
      current.line[1] = endPoint
      current.costs = addCosts(costNames, current.costs, (name) => wayCosts[name]!)
    } else {
      const line: Move['line'] = [network.positionOf({ way, fraction: begin }), endPoint]
      moves.push({ street: street.name, turn, heading, line, costs: wayCosts })
    }
    turn = 'straight'
  })
  return moves
}

function addCosts(names: CostName[], costs: CostValues, costOf: (name: CostName) => number): CostValues {
  return Object.fromEntries(names.map((name) => [name, (costs[name] ?? 0) + costOf(name)]))
}
