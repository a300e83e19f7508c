import { Random } from '../database/town'

/** The costs from each stop to every other one. */
export type CostTable = number[][]

interface Ends {
  keepsFirst: boolean
  keepsLast: boolean
}

/** Sections with up to this many stops are tried at every position. Longer ones are only reversed. */
const maxMovedStops = 3
/** How often to change a good order at random to improve it. Many stops get fewer tries, because each takes longer. */
const maxShakes = 300
const shakeBudget = 6000
/** Stands for an infinite cost, which couldn't be compared. */
const unreachableCost = 1e9

/**
 * Finds the order that visits all stops at the lowest cost. For as many stops as someone visits in a day, it's the best
 * one. For very many, it's close to the best.
 */
export default function findBestOrder(table: CostTable, { keepsFirst, keepsLast }: Ends): number[] {
  const count = table.length
  // Every order starts and ends at an additional stop, which costs nothing to leave or reach.
  const costs = table.map((row) => [...row.map((cost) => Math.min(cost, unreachableCost)), 0])
  costs.push(Array(count + 1).fill(0))
  const low = keepsFirst ? 2 : 1
  const high = Math.max(low, keepsLast ? count : count + 1)
  const random = new Random(count)
  let best = improve([count, ...table.keys(), count], costs, low, high)
  const shakes = Math.min(maxShakes, shakeBudget / count)
  for (let round = 0; round < shakes; round++) {
    const order = improve(shake(best, low, high, random), costs, low, high)
    if (totalCostOf(order, costs) < totalCostOf(best, costs)) best = order
  }
  return best.slice(1, -1)
}

function totalCostOf(order: number[], costs: CostTable): number {
  return order.reduce((sum, stop, index) => sum + (index ? costs[order[index - 1]][stop] : 0), 0)
}

/** Swaps two adjacent sections. A single improvement can't undo that. */
function shake(order: number[], low: number, high: number, random: Random): number[] {
  const [a, b, c] = [0, 1, 2].map(() => random.integer(low, high)).sort((one, other) => one - other)
  return [...order.slice(0, a), ...order.slice(b, c), ...order.slice(a, b), ...order.slice(c)]
}

function improve(initial: number[], costs: CostTable, low: number, high: number): number[] {
  let order = initial
  for (;;) {
    const next = improveOnce(order, costs, low, high)
    if (!next) return order
    order = next
  }
}

/** Lowers the cost by moving or reversing a section. Returns undefined if that isn't possible. */
function improveOnce(order: number[], costs: CostTable, low: number, high: number): number[] | undefined {
  /** The total costs from the first stop to each one, and from there back. */
  const [forward, backward] = [[0], [0]]
  for (let index = 1; index < order.length; index++) {
    forward.push(forward[index - 1] + costs[order[index - 1]][order[index]])
    backward.push(backward[index - 1] + costs[order[index]][order[index - 1]])
  }
  for (let begin = low; begin < high; begin++) {
    const [first, previous] = [order[begin], order[begin - 1]]
    for (let end = begin + 1; end <= high; end++) {
      const [last, next] = [order[end - 1], order[end]]
      const [forwardCost, backwardCost] = [
        forward[end - 1] - forward[begin],
        backward[end - 1] - backward[begin],
      ]
      const savings = costs[previous][first] + forwardCost + costs[last][next] - costs[previous][next] - 1e-9
      const isLong = end - begin > maxMovedStops
      for (let position = isLong ? begin : low; position <= (isLong ? begin : high); position++) {
        if (position > begin && position <= end) continue
        const left = order[position - 1]
        const right = position === begin ? next : order[position]
        const asIsCost = costs[left][first] + forwardCost + costs[last][right]
        const reversedCost = costs[left][last] + backwardCost + costs[first][right]
        if (Math.min(asIsCost, reversedCost) - costs[left][right] >= savings) continue
        const section = order.slice(begin, end)
        const rest = order.toSpliced(begin, section.length)
        const target = position > begin ? position - section.length : position
        return rest.toSpliced(target, 0, ...(reversedCost < asIsCost ? section.toReversed() : section))
      }
    }
  }
}
