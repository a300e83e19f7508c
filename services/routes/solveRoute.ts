import type { CostName, Turn } from './attributes'
import bestOrder from './bestOrder'
import Closures, { type Barrier } from './Closures'
import explore, { type Reached, type Start } from './explore'
import type Network from './Network'
import type { Found, Point, Spot } from './Network'
import Travel, { type TravelOptions, turnBetween } from './Travel'

/** How a vehicle comes to a stop: either side, its right, its left, or either without turning round. */
export type CurbApproach = 0 | 1 | 2 | 3

export interface Question {
  /** Some have no place. */
  stops: { at?: Point; curb: CurbApproach }[]
  barriers: Barrier[]
  travelOptions: TravelOptions
  /** The stops may be put into their best order. */
  order?: { keepsFirst: boolean; keepsLast: boolean }
  /** Stops on closed streets belong to the nearest open one. */
  avoidsClosed: boolean
  /** What is counted along the way. */
  counts: CostName[]
}

export type StopState = 'reached' | 'far' | 'closed'
export type Counts = Partial<Record<CostName, number>>

/** A stretch without a turn. */
export interface Move {
  street: string
  turn: Turn
  heading: number
  line: [Point, Point]
  counts: Counts
}

export interface Leg {
  /** Places in the list of stops. */
  from: number
  to: number
  /** Where both lie on the streets. */
  begin: Point
  end: Point
  /** The side of the street that the stop is on when one arrives. */
  side?: 'left' | 'right'
  moves: Move[]
}

export interface Answer {
  states: StopState[]
  /** All stops in the order of their visit; those that lie on no street keep their places. */
  sequence: number[]
  legs: Leg[]
  /** Nothing leads from one stop to the next. */
  apart?: [from: number, to: number]
}

/** Metres to the street that a stop belongs to. */
export const reach = 500
/** Metres from the middle of the street: closer is on it. */
const besides = 1

interface Located extends Found {
  index: number
  point: Point
  curb: CurbApproach
}

/** The best way from stop to stop. */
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

/** Whether the stop lies on the side that the vehicle has to stop at. */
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
 * The paths between stops in their order; or the stop that none leads on from. In which direction one arrives at
 * a stop decides how the way goes on, so all directions are followed to the last stop, and only then chosen.
 */
function follow(travel: Travel, stops: Located[]): Path[] | number {
  interface Departure extends Start {
    /** Its arrival, among the spots of the stop. */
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
      // One comes to a crossing by the ways that lead there; turning is a part of going on.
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

/** Ways that go straight on along one street are one move. */
function movesOf(travel: Travel, { from, to, ways }: Path, counts: CostName[], last?: number): Move[] {
  const { network } = travel
  const moves: Move[] = []
  /** Of turns that lead into the next move. */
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
