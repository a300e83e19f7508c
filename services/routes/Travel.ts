import costs, { type CostName, type Turn } from './attributes'
import type Closures from './Closures'
import type Network from './Network'
import type { Spot, Way } from './Network'

/** Where drivers can make U-turns. */
export type TurningBack = 'anywhere' | 'atCrossings' | 'atDeadEnds' | 'nowhere'

export interface TravelOptions {
  /** The cost to minimize. */
  impedance: CostName
  /** The cost that measures the travel time. */
  time: CostName
  heedsOneWay: boolean
  turningBack: TurningBack
  /** How busy the streets are, between 0 and 1. */
  busy: number
}

/** Added to each turn, so that the route with the fewest turns is preferred if the costs are equal. */
const trouble = 1e-6

/** How someone travels: where they can go, and what it costs. */
export default class Travel {
  /** Cached for every way, because the search reads them often. */
  readonly #impedances: Float64Array

  constructor(
    readonly network: Network,
    readonly travelOptions: TravelOptions,
    readonly closures: Closures,
  ) {
    const { impedance, busy } = travelOptions
    this.#impedances = Float64Array.from(network.ways, (way) => costs[impedance].of(way, busy))
  }

  costOf(way: number, name?: CostName): number {
    if (!name) return this.#impedances[way]
    return costs[name].of(this.network.ways[way], this.travelOptions.busy)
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
    if (turn === 'back' && !this.#mayTurnBack(before.to)) return Number.POSITIVE_INFINITY
    return this.costOfTurn(from, to) + trouble
  }

  /** The effort of a U-turn at a stop in the middle of a way. */
  effortOfTurningRound(way: number): number {
    return this.costOfTurn(way, this.network.ways[way].back) + trouble
  }

  mayUse(way: number): boolean {
    return !(this.travelOptions.heedsOneWay && this.network.ways[way].isAgainst)
  }

  /** Whether this position on a way can be used at all. */
  mayBeAt({ way, part }: Spot): boolean {
    return this.mayUse(way) && this.closures.isOpen(way, part, part)
  }

  #mayTurnBack(crossing: number): boolean {
    const { turningBack } = this.travelOptions
    if (turningBack === 'anywhere') return true
    const ends = this.network.leaving[crossing].length
    return turningBack === 'atCrossings' ? ends !== 2 : turningBack === 'atDeadEnds' && ends === 1
  }
}

export function turnBetween(from: Way, to: Way): Turn {
  if (from.back === to.id) return 'back'
  const angle = ((to.heading - from.heading + 540) % 360) - 180
  if (Math.abs(angle) < 45) return 'straight'
  return angle > 0 ? 'right' : 'left'
}
