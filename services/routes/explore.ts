import FlatQueue from 'flatqueue'
import type { Spot } from './Network'
import type Travel from './Travel'

export interface Start extends Spot {
  /** The cost of getting there. */
  cost: number
}

/** The result of a search from some starts, for every position in the network. */
export interface SearchResult {
  /** Infinite if no route leads there. */
  costOf(spot: Spot): number
  /** The start of the best route to a position, and the ways along it. */
  pathTo(spot: Spot): { start: number; ways: number[] }
}

/**
 * Searches the streets from the starts, lowest costs first. The search goes from way to way instead of from crossing to
 * crossing, so that turns can have a cost or be forbidden. With `goals`, it ends once these are found, and only their
 * costs are final.
 */
export default function explore(travel: Travel, starts: Start[], goals?: Spot[]): SearchResult {
  const { network, closures } = travel
  /** The cost to the beginning of each way. */
  const costs = new Float64Array(network.ways.length).fill(Number.POSITIVE_INFINITY)
  /** The previous way. For starts, a negative number: -1 for the first, -2 for the second, and so on. */
  const previousWays = new Int32Array(network.ways.length)
  const queue = new FlatQueue()

  const addNextWays = (way: number, cost: number, origin: number) => {
    for (const next of network.outgoing[network.ways[way].to]) {
      if (!travel.canUse(next)) continue
      const sum = cost + travel.effortOfTurn(way, next)
      // Written like this, it also skips NaN, which would keep the search from ever ending.
      if (!(sum < costs[next])) continue
      costs[next] = sum
      previousWays[next] = origin
      queue.push(next, sum)
    }
  }

  starts.forEach(({ way, fraction, cost }, index) => {
    if (travel.canUse(way) && closures.isOpen(way, fraction, 1))
      addNextWays(way, cost + (1 - fraction) * travel.costOf(way), -1 - index)
  })
  const missingGoals = new Set(goals?.map(({ way }) => way))
  while (queue.length && (!goals || missingGoals.size)) {
    const cost = queue.peekValue()!
    const way = queue.pop()!
    // A cheaper route to this way has been found since it was added.
    if (cost > costs[way]) continue
    missingGoals.delete(way)
    if (closures.isOpen(way, 0, 1)) addNextWays(way, cost + travel.costOf(way), way)
  }

  const startsOn = new Map<number, number[]>()
  for (const [index, { way }] of starts.entries()) startsOn.set(way, [...(startsOn.get(way) ?? []), index])
  /** The best start on the same way, without a crossing in between. */
  const findDirect = (spot: Spot) => {
    let best = { start: -1, cost: Number.POSITIVE_INFINITY }
    startsOn.get(spot.way)?.forEach((start) => {
      const { way, fraction, cost } = starts[start]
      if (fraction > spot.fraction || !travel.canUse(way)) return
      const sum = cost + (spot.fraction - fraction) * travel.costOf(way)
      if (sum < best.cost && closures.isOpen(way, fraction, spot.fraction)) best = { start, cost: sum }
    })
    return best
  }
  const costOverCrossings = ({ way, fraction }: Spot) =>
    closures.isOpen(way, 0, fraction) ? costs[way] + fraction * travel.costOf(way) : Number.POSITIVE_INFINITY

  return {
    costOf: (spot) => Math.min(findDirect(spot).cost, costOverCrossings(spot)),
    pathTo(spot) {
      const direct = findDirect(spot)
      if (direct.cost <= costOverCrossings(spot)) return { start: direct.start, ways: [spot.way] }
      const ways = [spot.way]
      let origin = previousWays[spot.way]
      while (origin >= 0) {
        ways.unshift(origin)
        origin = previousWays[origin]
      }
      const start = -1 - origin
      return { start, ways: [starts[start].way, ...ways] }
    },
  }
}
