import { Random } from '../database/town'

/** The costs from each stop to every other one. */
export type CostTable = number[][]

interface Ends {
  keepsFirst: boolean
  keepsLast: boolean
}

/** Sections with up to this many stops are tried at every position. Longer ones are only reversed. */
const longestMove = 3
/** How often to change a good order at random to improve it. Many stops get fewer tries, because each takes longer. */
const mostShakes = 300
const shakenPlaces = 6000
/** Stands for an infinite cost, which couldn't be compared. */
const unreachable = 1e9

/**
 * The order that visits all stops at the lowest cost. For the stops of a day it's the best one, and for very many it's
 * close to that.
 */
export default function bestOrder(table: CostTable, { keepsFirst, keepsLast }: Ends): number[] {
  const count = table.length
  // Every order starts and ends at an additional stop, which costs nothing to leave or reach.
  const costs = table.map((row) => [...row.map((cost) => Math.min(cost, unreachable)), 0])
  costs.push(Array(count + 1).fill(0))
  const low = keepsFirst ? 2 : 1
  const high = Math.max(low, keepsLast ? count : count + 1)
  const random = new Random(count)
  let best = improve([count, ...table.keys(), count], costs, low, high)
  const shakes = Math.min(mostShakes, shakenPlaces / count)
  for (let round = 0; round < shakes; round++) {
    const order = improve(shake(best, low, high, random), costs, low, high)
    if (lengthOf(order, costs) < lengthOf(best, costs)) best = order
  }
  return best.slice(1, -1)
}

function lengthOf(order: number[], costs: CostTable): number {
  return order.reduce((sum, place, index) => sum + (index ? costs[order[index - 1]][place] : 0), 0)
}

/** Swaps two adjacent sections. A single improvement can't undo that. */
function shake(order: number[], low: number, high: number, random: Random): number[] {
  const [a, b, c] = [0, 1, 2].map(() => random.whole(low, high)).sort((one, other) => one - other)
  return [...order.slice(0, a), ...order.slice(b, c), ...order.slice(a, b), ...order.slice(c)]
}

function improve(given: number[], costs: CostTable, low: number, high: number): number[] {
  let order = given
  for (;;) {
    const next = better(order, costs, low, high)
    if (!next) return order
    order = next
  }
}

/** Lowers the cost by moving or reversing a section. Returns undefined if that isn't possible. */
function better(order: number[], costs: CostTable, low: number, high: number): number[] | undefined {
  /** The total costs from the first stop to each one, and from there back. */
  const [there, back] = [[0], [0]]
  for (let index = 1; index < order.length; index++) {
    there.push(there[index - 1] + costs[order[index - 1]][order[index]])
    back.push(back[index - 1] + costs[order[index]][order[index - 1]])
  }
  for (let begin = low; begin < high; begin++) {
    const [first, before] = [order[begin], order[begin - 1]]
    for (let end = begin + 1; end <= high; end++) {
      const [last, after] = [order[end - 1], order[end]]
      const [onward, turned] = [there[end - 1] - there[begin], back[end - 1] - back[begin]]
      const now = costs[before][first] + onward + costs[last][after] - costs[before][after] - 1e-9
      const isLong = end - begin > longestMove
      for (let place = isLong ? begin : low; place <= (isLong ? begin : high); place++) {
        if (place > begin && place <= end) continue
        const left = order[place - 1]
        const right = place === begin ? after : order[place]
        const asIs = costs[left][first] + onward + costs[last][right]
        const reversed = costs[left][last] + turned + costs[first][right]
        if (Math.min(asIs, reversed) - costs[left][right] >= now) continue
        const stretch = order.slice(begin, end)
        const rest = order.toSpliced(begin, stretch.length)
        const target = place > begin ? place - stretch.length : place
        return rest.toSpliced(target, 0, ...(reversed < asIs ? stretch.toReversed() : stretch))
      }
    }
  }
}
