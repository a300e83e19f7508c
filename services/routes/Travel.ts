import costs, { type CostName, type Turn } from './attributes'
import type Closures from './Closures'
import type Network from './Network'
import type { Spot, Way } from './Network'

/** Where drivers may turn round. */
export type TurningBack = 'anywhere' | 'atCrossings' | 'atDeadEnds' | 'nowhere'

export interface TravelOptions {
  /** What is kept as small as possible. */
  impedance: CostName
  /** How long the way takes. */
  time: CostName
  heedsOneWay: boolean
  turningBack: TurningBack
  /** How busy the streets are, between 0 and 1. */
  busy: number
}

/** Of ways that cost the same, the one with the fewest turns is the best. */
const trouble = 1e-6

/** How somebody travels: where they may go, and what that costs. */
export default class Travel {
  /** Of every way, for the search looks at them often. */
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

  /** What it costs to go on from the end of a way to the next. */
  costOfTurn(from: number, to: number, name = this.travelOptions.impedance): number {
    return costs[name].turns?.[turnBetween(this.network.ways[from], this.network.ways[to])] ?? 0
  }

  /** The same with what makes one of two equal ways the better one; infinite where the turn isn’t allowed. */
  effortOfTurn(from: number, to: number): number {
    const [before, after] = [this.network.ways[from], this.network.ways[to]]
    const turn = turnBetween(before, after)
    if (turn === 'straight') return 0
    if (turn === 'back' && !this.#mayTurnBack(before.to)) return Number.POSITIVE_INFINITY
    return this.costOfTurn(from, to) + trouble
  }

  /** What it takes to turn round where one has stopped, in the middle of a way. */
  effortOfTurningRound(way: number): number {
    return this.costOfTurn(way, this.network.ways[way].back) + trouble
  }

  mayUse(way: number): boolean {
    return !(this.travelOptions.heedsOneWay && this.network.ways[way].isAgainst)
  }

  /** Whether one may be there at all. */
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
