import costs, { type CostName, type Turn } from './attributes'
import type Closures from './Closures'
import type Network from './Network'
import type { Spot, Way } from './Network'

/** Where drivers can make U-turns. */
export type UTurnRule = 'anywhere' | 'atCrossings' | 'atDeadEnds' | 'nowhere'

export interface TravelOptions {
  /** The cost to minimize. */
  impedance: CostName
  /** The cost that measures the travel time. */
  time: CostName
  followsOneWay: boolean
  uTurnRule: UTurnRule
  /** How busy the streets are, between 0 and 1. */
  trafficLevel: number
}

/** Added to each turn, so that the route with the fewest turns is preferred if the costs are equal. */
const turnPenalty = 1e-6

/** How someone travels: where they can go, and what it costs. */
export default class Travel {
  /** Cached for every way, because the search reads them often. */
  readonly #impedances: Float64Array

  constructor(
    readonly network: Network,
    readonly travelOptions: TravelOptions,
    readonly closures: Closures,
  ) {
    const { impedance, trafficLevel } = travelOptions
    this.#impedances = Float64Array.from(network.ways, (way) => costs[impedance].of(way, trafficLevel))
  }

  costOf(way: number, name?: CostName): number {
    if (!name) return this.#impedances[way]
    return costs[name].of(this.network.ways[way], this.travelOptions.trafficLevel)
  }

  /** The cost of continuing from the end of one way to the next. */
  costOfTurn(from: number, to: number, name = this.travelOptions.impedance): number {
    return costs[name].turns?.[turnBetween(this.network.ways[from], this.network.ways[to])] ?? 0
  }

  /** Like `costOfTurn`, but prefers fewer turns if the costs are equal. Infinite if the turn isn't allowed. */
  effortOfTurn(from: number, to: number): number {
    const [before, after] = [this.network.ways[from], this.network.ways[to]]
    const turn = turnBetween(before, after)
    if (turn === 'straight') return 0
    if (turn === 'back' && !this.#canTurnBack(before.to)) return Number.POSITIVE_INFINITY
    return this.costOfTurn(from, to) + turnPenalty
  }

  /** The effort of a U-turn at a stop in the middle of a way. */
  effortOfUTurn(way: number): number {
    return this.costOfTurn(way, this.network.ways[way].reverse) + turnPenalty
  }

  canUse(way: number): boolean {
    return !(this.travelOptions.followsOneWay && this.network.ways[way].isAgainstOneWay)
  }

  /** Whether this position on a way can be used at all. */
  isUsable({ way, fraction }: Spot): boolean {
    return this.canUse(way) && this.closures.isOpen(way, fraction, fraction)
  }

  #canTurnBack(crossing: number): boolean {
    const { uTurnRule } = this.travelOptions
    if (uTurnRule === 'anywhere') return true
    const wayCount = this.network.outgoing[crossing].length
    return uTurnRule === 'atCrossings' ? wayCount !== 2 : uTurnRule === 'atDeadEnds' && wayCount === 1
  }
}

export function turnBetween(from: Way, to: Way): Turn {
  if (from.reverse === to.id) return 'back'
  const angle = ((to.heading - from.heading + 540) % 360) - 180
  if (Math.abs(angle) < 45) return 'straight'
  return angle > 0 ? 'right' : 'left'
}
