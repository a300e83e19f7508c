import FlatQueue from 'flatqueue'
import type { Spot } from './Network'
import type Travel from './Travel'

export interface Start extends Spot {
  /** What it took to get there. */
  cost: number
}

/** What there is to know about every place, once all ways from some starts have been followed. */
export interface Reached {
  /** Infinite where nothing leads there. */
  costOf(spot: Spot): number
  /** The start that the best way to a place begins at, and the ways that it follows. */
  pathTo(spot: Spot): { start: number; ways: number[] }
}

/**
 * Follows the streets from the starts to everywhere, the cheapest ways first. What is searched are the ways rather
 * than the crossings: so a turn can cost something, or be forbidden. With goals, only they count, and the search ends
 * when it has found them.
 */
export default function explore(travel: Travel, starts: Start[], goals?: Spot[]): Reached {
  const { network, closures } = travel
  /** To the beginning of each way. */
  const costs = new Float64Array(network.ways.length).fill(Number.POSITIVE_INFINITY)
  /** The way before it, or -1 and less for the starts. */
  const before = new Int32Array(network.ways.length)
  const queue = new FlatQueue()

  const goOn = (way: number, cost: number, origin: number) => {
    for (const next of network.leaving[network.ways[way].to]) {
      if (!travel.mayUse(next)) continue
      const sum = cost + travel.effortOfTurn(way, next)
      // One that is no number would never be the smaller, and the search never end.
      if (!(sum < costs[next])) continue
      costs[next] = sum
      before[next] = origin
      queue.push(next, sum)
    }
  }

  starts.forEach(({ way, part, cost }, index) => {
    if (travel.mayUse(way) && closures.isOpen(way, part, 1))
      goOn(way, cost + (1 - part) * travel.costOf(way), -1 - index)
  })
  const missing = new Set(goals?.map(({ way }) => way))
  while (queue.length && (!goals || missing.size)) {
    const cost = queue.peekValue()!
    const way = queue.pop()!
    // It has been reached more cheaply since it was put there.
    if (cost > costs[way]) continue
    missing.delete(way)
    if (closures.isOpen(way, 0, 1)) goOn(way, cost + travel.costOf(way), way)
  }

  const startsOn = new Map<number, number[]>()
  for (const [index, { way }] of starts.entries()) startsOn.set(way, [...(startsOn.get(way) ?? []), index])
  /** Along the same way, without any crossing between. */
  const directly = (spot: Spot) => {
    let best = { start: -1, cost: Number.POSITIVE_INFINITY }
    startsOn.get(spot.way)?.forEach((start) => {
      const { way, part, cost } = starts[start]
      if (part > spot.part || !travel.mayUse(way)) return
      const sum = cost + (spot.part - part) * travel.costOf(way)
      if (sum < best.cost && closures.isOpen(way, part, spot.part)) best = { start, cost: sum }
    })
    return best
  }
  const overCrossings = ({ way, part }: Spot) =>
    closures.isOpen(way, 0, part) ? costs[way] + part * travel.costOf(way) : Number.POSITIVE_INFINITY

  return {
    costOf: (spot) => Math.min(directly(spot).cost, overCrossings(spot)),
    pathTo(spot) {
      const direct = directly(spot)
      if (direct.cost <= overCrossings(spot)) return { start: direct.start, ways: [spot.way] }
      const ways = [spot.way]
      let origin = before[spot.way]
      while (origin >= 0) {
        ways.unshift(origin)
        origin = before[origin]
      }
      const start = -1 - origin
      return { start, ways: [starts[start].way, ...ways] }
    },
  }
}
