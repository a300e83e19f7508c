import { Random } from '../database/town'

export interface FacilityQuery {
  /** From each facility to each demand point. Infinite if there is no route, or if it's too long. */
  costs: ArrayLike<number>[]
  /** The weight of each demand point. */
  demand: number[]
  /** The number of facilities that are always included. They come first. */
  requiredCount: number
  /** How many others to select. */
  count: number
  /** The cost of a demand point that no facility reaches, so high that it's worth reaching as many as possible. */
  penalty: number
  /** Whether all reached points count the same, regardless of the distance. */
  onlyCovers: boolean
}

/** The maximum number of initial selections to try. If each takes long, `maxWork` allows fewer. */
const maxRounds = 30
const maxWork = 1e9

/**
 * Selects the facilities that serve all demand at the lowest cost. It exchanges one at a time for as long as that helps
 * (Teitz and Bart, 1968), beginning with a greedy selection, and then with random ones.
 */
export default function selectFacilities(query: FacilityQuery): number[] {
  const { costs, demand, requiredCount, penalty, onlyCovers } = query
  const candidates = [...costs.keys()].slice(requiredCount)
  const count = Math.min(query.count, candidates.length)
  const requiredFacilities = [...costs.keys()].slice(0, requiredCount)
  const priceOf = (cost: number) => (cost === Number.POSITIVE_INFINITY ? penalty : onlyCovers ? 0 : cost)
  const prices = costs.map((row) => Float64Array.from(row, priceOf))

  /** The candidate that is the best addition to those selected, and the total cost with it. */
  const findBestAddition = (selected: number[]) => {
    const lowestPrices = new Float64Array(demand.length).fill(penalty)
    for (const facility of selected) {
      const facilityPrices = prices[facility]
      for (let point = 0; point < lowestPrices.length; point++)
        if (facilityPrices[point] < lowestPrices[point]) lowestPrices[point] = facilityPrices[point]
    }
    let best = { facility: -1, total: Number.POSITIVE_INFINITY }
    for (const facility of candidates) {
      if (selected.includes(facility)) continue
      const facilityPrices = prices[facility]
      let total = 0
      for (let point = 0; point < lowestPrices.length; point++)
        total += demand[point] * Math.min(lowestPrices[point], facilityPrices[point])
      if (total < best.total) best = { facility, total }
    }
    return best
  }
  const improve = (initial: number[]) => {
    let selected = initial
    let total = Number.POSITIVE_INFINITY
    for (let unchangedCount = 0; unchangedCount < count; ) {
      const others = selected.slice(1)
      const next = findBestAddition([...requiredFacilities, ...others])
      // Try to replace each one in turn, until no exchange helps.
      unchangedCount = next.total < total * (1 - 1e-12) ? 1 : unchangedCount + 1
      total = Math.min(total, next.total)
      selected = [...others, unchangedCount === 1 ? next.facility : selected[0]]
    }
    return { selected, total }
  }

  const greedy: number[] = []
  while (greedy.length < count) greedy.push(findBestAddition([...requiredFacilities, ...greedy]).facility)
  let best = improve(greedy)
  const random = new Random(count)
  const rounds = Math.min(maxRounds, maxWork / (candidates.length * demand.length * (count + 1) * 4))
  for (let round = 1; round < rounds; round++) {
    const shuffled = candidates
      .map((facility) => ({ facility, order: random.next() }))
      .sort((a, b) => a.order - b.order)
    const next = improve(shuffled.slice(0, count).map(({ facility }) => facility))
    if (next.total < best.total) best = next
  }
  return [...requiredFacilities, ...best.selected]
}
