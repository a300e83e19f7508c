import type { CostName, Turn } from './attributes'
import bestOrder from './bestOrder'
import Closures, { type Barrier } from './Closures'
import explore, { type Reached, type Start } from './explore'
import type Network from './Network'
import type { Found, Point, Spot } from './Network'
import Travel, { type TravelOptions, turnBetween } from './Travel'

/**
 * How a vehicle arrives at a stop: with the stop on either side (0), on its right (1), on its left (2), or on either
 * side without a U-turn (3).
 */
export type CurbApproach = 0 | 1 | 2 | 3

export interface Question {
  /** Some stops have no location. */
  stops: { at?: Point; curb: CurbApproach }[]
  barriers: Barrier[]
  travelOptions: TravelOptions
  /** Set if the stops may be put into their best order. */
  order?: { keepsFirst: boolean; keepsLast: boolean }
  /** Whether stops on closed streets are moved to the nearest open one. */
  avoidsClosed: boolean
  /** What to measure along the route. */
  counts: CostName[]
}

export type StopState = 'reached' | 'far' | 'closed'
export type Counts = Partial<Record<CostName, number>>

/** A part of the route without a turn. */
export interface Move {
  street: string
  turn: Turn
  heading: number
  line: [Point, Point]
  counts: Counts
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

export interface Answer {
  states: StopState[]
  /** The indexes of all stops in the order of the route. Those that can't be reached keep their positions. */
  sequence: number[]
  legs: Leg[]
  /** Two stops without a route from the first to the second. */
  apart?: [from: number, to: number]
}

/** The maximum distance from a stop to its street, in meters. */
export const reach = 500
/** Stops within this many meters of the centerline are on the street itself. */
const besides = 1

interface Located extends Found {
  index: number
  point: Point
  curb: CurbApproach
}

/** Finds the best route through the stops. */
export default function solveRoute(
  network: Network,
  question: Question,
  travel = new Travel(network, question.travelOptions, new Closures(network, question.barriers)),
): Answer {
  const mayBeAt = (spot: Spot) => travel.mayBeAt(spot)
  const states: StopState[] = []
  const located: Located[] = []
  question.stops.forEach(({ at: point, curb }, index) => {
    const found = point && network.find(point, question.avoidsClosed ? mayBeAt : () => true)
    states[index] = 'far'
    if (!found || found.distance > reach) return
    const spots = found.spots.filter((spot) => mayBeAt(spot) && suits(network, spot, point, curb))
    states[index] = spots.length ? 'reached' : 'closed'
    if (spots.length) located.push({ ...found, spots, index, point, curb })
  })
  const ordered = question.order ? inBestOrder(travel, located, question.order) : located
  const turns = ordered.values()
  const sequence = states.map((state, index) => (state === 'reached' ? turns.next().value!.index : index))
  if (ordered.length < 2) return { states, sequence, legs: [] }
  const paths = follow(travel, ordered)
  if (typeof paths === 'number') {
    const apart = [ordered[paths].index, ordered[paths + 1].index] as [number, number]
    return { states, sequence, legs: [], apart }
  }
  return { states, sequence, legs: legsOf(travel, ordered, paths, question.counts) }
}

function inBestOrder(travel: Travel, stops: Located[], ends: NonNullable<Question['order']>): Located[] {
  const costs = stops.map(({ spots }) => {
    const reached = explore(travel, spots.map(fresh))
    return stops.map((stop) => Math.min(...stop.spots.map(reached.costOf)))
  })
  return bestOrder(costs, ends).map((index) => stops[index])
}

const fresh = (spot: Spot): Start => ({ ...spot, cost: 0 })

/** Whether the stop is on the side where the vehicle has to stop. */
function suits(network: Network, spot: Spot, point: Point, curb: CurbApproach): boolean {
  const side = curb === 1 ? 'right' : curb === 2 ? 'left' : undefined
  return !side || (sideOf(network, spot, point) ?? side) === side
}

function sideOf(network: Network, { way }: Spot, [x, y]: Point): 'left' | 'right' | undefined {
  const [[ax, ay], [bx, by]] = network.endsOf(way)
  const offset = ((bx - ax) * (y - ay) - (by - ay) * (x - ax)) / Math.hypot(bx - ax, by - ay)
  if (Math.abs(offset) * network.scale < besides) return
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
function follow(travel: Travel, stops: Located[]): Path[] | number {
  interface Departure extends Start {
    /** The index of the arrival in the stop's `spots`. */
    arrival: number
  }
  const steps: { departures: Departure[]; reached: Reached }[] = []
  let departures = stops[0].spots.map((spot, arrival): Departure => ({ ...fresh(spot), arrival }))
  for (let index = 1; index < stops.length; index++) {
    const reached = explore(travel, departures, stops[index].spots)
    steps.push({ departures, reached })
    const { spots, curb } = stops[index]
    const arrivals = spots
      .map((spot, arrival): Departure => ({ ...spot, cost: reached.costOf(spot), arrival }))
      // Vehicles arrive at a crossing on the ways that lead there. Turning is part of the next leg.
      .filter(({ part, cost }) => part > 0 && cost < Number.POSITIVE_INFINITY)
    if (!arrivals.length) return index - 1
    const turned = arrivals.map(
      (one): Departure => ({
        ...one,
        ...travel.network.opposite(one),
        cost: one.cost + travel.effortOfTurningRound(one.way),
      }),
    )
    departures = curb === 0 ? [...arrivals, ...turned] : arrivals
  }
  const paths: Path[] = []
  let arrival = departures.reduce((best, one) => (one.cost < best.cost ? one : best)).arrival
  for (let index = steps.length; index > 0; index--) {
    const { departures, reached } = steps[index - 1]
    const to = stops[index].spots[arrival]
    const { start, ways } = reached.pathTo(to)
    paths.unshift({ from: departures[start], to, ways })
    arrival = departures[start].arrival
  }
  return paths
}

function legsOf(travel: Travel, stops: Located[], paths: Path[], counts: CostName[]): Leg[] {
  let last: number | undefined
  return paths.map((path, index) => {
    const moves = movesOf(travel, path, counts, last)
    last = path.ways.at(-1)
    const [from, to] = [stops[index], stops[index + 1]]
    const side = sideOf(travel.network, path.to, to.point)
    return { from: from.index, to: to.index, begin: from.at, end: to.at, side, moves }
  })
}

/** Combines ways that go straight along the same street into one move. */
function movesOf(travel: Travel, { from, to, ways }: Path, counts: CostName[], last?: number): Move[] {
  const { network } = travel
  const moves: Move[] = []
  /** The costs of turns, which are added to the next move. */
  let waiting: Counts = {}
  let turn: Turn = 'straight'
  ways.forEach((way, index) => {
    const before = index ? ways[index - 1] : last
    if (before !== undefined) {
      waiting = sum(counts, waiting, (name) => travel.costOfTurn(before, way, name))
      if (before !== way) turn = turnBetween(network.ways[before], network.ways[way])
    }
    const begin = index ? 0 : from.part
    const end = index < ways.length - 1 ? 1 : to.part
    const { street, heading, metres } = network.ways[way]
    if ((end - begin) * metres < 0.01) return
    const own = sum(counts, waiting, (name) => (end - begin) * travel.costOf(way, name))
    waiting = {}
    const current = moves.at(-1)
    const goal = network.positionOf({ way, part: end })
    if (current && turn === 'straight' && current.street === street.name) {
      current.line[1] = goal
      current.counts = sum(counts, current.counts, (name) => own[name]!)
    } else {
      const line: Move['line'] = [network.positionOf({ way, part: begin }), goal]
      moves.push({ street: street.name, turn, heading, line, counts: own })
    }
    turn = 'straight'
  })
  return moves
}

function sum(names: CostName[], counts: Counts, more: (name: CostName) => number): Counts {
  return Object.fromEntries(names.map((name) => [name, (counts[name] ?? 0) + more(name)]))
}
