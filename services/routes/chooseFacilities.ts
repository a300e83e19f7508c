import { Random } from '../database/town'

export interface Choice {
  /** From each facility to each place; infinite where none leads or it's too far. */
  costs: ArrayLike<number>[]
  /** How much each place asks for. */
  demand: number[]
  /** Facilities that are there in any case. */
  required: number
  /** How many others are to be added. */
  count: number
  /** What it costs to leave a place without any: so much that it's worth reaching as many as possible. */
  penalty: number
  /** All that is reached counts alike, however far it is. */
  onlyCovers: boolean
}

/** So many beginnings are tried, fewer where each takes long. */
const mostRounds = 30
const mostWork = 1e9

/**
 * The facilities that serve all demand at the lowest cost: each is exchanged for another one as long as that helps
 * (Teitz and Bart, 1968), beginning with those that one by one help most, and then with others.
 */
export default function chooseFacilities(choice: Choice): number[] {
  const { costs, demand, required, penalty, onlyCovers } = choice
  const candidates = [...costs.keys()].slice(required)
  const count = Math.min(choice.count, candidates.length)
  const always = [...costs.keys()].slice(0, required)
  const priceOf = (cost: number) => (cost === Number.POSITIVE_INFINITY ? penalty : onlyCovers ? 0 : cost)
  const prices = costs.map((row) => Float64Array.from(row, priceOf))

  /** The candidate that helps most beside those chosen, and what all demand costs then. */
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
      // Each has its turn until none can be exchanged for a better one.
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
