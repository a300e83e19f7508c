import { Random } from '../database/town'

export interface Choice {
  /** From each facility to each demand point. Infinite if there is no route, or if it's too long. */
  costs: ArrayLike<number>[]
  /** The weight of each demand point. */
  demand: number[]
  /** The number of facilities that are always included. They come first. */
  required: number
  /** How many others to select. */
  count: number
  /** The cost of a demand point that no facility reaches, so high that it's worth reaching as many as possible. */
  penalty: number
  /** Whether all reached points count the same, regardless of the distance. */
  onlyCovers: boolean
}

/** The maximum number of initial selections to try. If each takes long, `mostWork` allows fewer. */
const mostRounds = 30
const mostWork = 1e9

/**
 * Selects the facilities that serve all demand at the lowest cost. It exchanges one at a time for as long as that helps
 * (Teitz and Bart, 1968), beginning with a greedy selection, and then with random ones.
 */
export default function chooseFacilities(choice: Choice): number[] {
  const { costs, demand, required, penalty, onlyCovers } = choice
  const candidates = [...costs.keys()].slice(required)
  const count = Math.min(choice.count, candidates.length)
  const always = [...costs.keys()].slice(0, required)
  const priceOf = (cost: number) => (cost === Number.POSITIVE_INFINITY ? penalty : onlyCovers ? 0 : cost)
  const prices = costs.map((row) => Float64Array.from(row, priceOf))

  /** The candidate that is the best addition to those selected, and the total cost with it. */
  const bestBeside = (chosen: number[]) => {
    const now = new Float64Array(demand.length).fill(penalty)
    for (const facility of chosen) {
      const own = prices[facility]
      for (let place = 0; place < now.length; place++) if (own[place] < now[place]) now[place] = own[place]
    }
    let best = { facility: -1, total: Number.POSITIVE_INFINITY }
    for (const facility of candidates) {
      if (chosen.includes(facility)) continue
      const own = prices[facility]
      let total = 0
      for (let place = 0; place < now.length; place++)
        total += demand[place] * Math.min(now[place], own[place])
      if (total < best.total) best = { facility, total }
    }
    return best
  }
  const improve = (beginning: number[]) => {
    let chosen = beginning
    let total = Number.POSITIVE_INFINITY
    for (let kept = 0; kept < count; ) {
      const others = chosen.slice(1)
      const next = bestBeside([...always, ...others])
      // Try to replace each one in turn, until no exchange helps.
      kept = next.total < total * (1 - 1e-12) ? 1 : kept + 1
      total = Math.min(total, next.total)
      chosen = [...others, kept === 1 ? next.facility : chosen[0]]
    }
    return { chosen, total }
  }

  const greedy: number[] = []
  while (greedy.length < count) greedy.push(bestBeside([...always, ...greedy]).facility)
  let best = improve(greedy)
  const random = new Random(count)
  const rounds = Math.min(mostRounds, mostWork / (candidates.length * demand.length * (count + 1) * 4))
  for (let round = 1; round < rounds; round++) {
    const shuffled = candidates
      .map((facility) => ({ facility, place: random.next() }))
      .sort((a, b) => a.place - b.place)
    const next = improve(shuffled.slice(0, count).map(({ facility }) => facility))
    if (next.total < best.total) best = next
  }
  return [...always, ...best.chosen]
}
