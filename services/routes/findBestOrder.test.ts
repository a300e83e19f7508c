import { expect, test } from 'vitest'
import { Random } from '../database/town'
import findBestOrder, { type CostTable } from './findBestOrder'

/** The costs between random points. They can differ by direction. */
function createCosts(count: number, random: Random): CostTable {
  const points = Array.from({ length: count }, () => [random.next(), random.next()])
  return points.map(([x, y]) =>
    points.map(([otherX, otherY]) => Math.abs(x - otherX) + Math.abs(y - otherY) + 0.1 * random.next()),
  )
}

const costOf = (table: CostTable, order: number[]) =>
  order.slice(1).reduce((sum, stop, index) => sum + table[order[index]][stop], 0)

function* permutations(stops: number[]): Iterable<number[]> {
  if (!stops.length) yield []
  for (const first of stops)
    for (const rest of permutations(stops.filter((stop) => stop !== first))) yield [first, ...rest]
}

test.each([
  [true, true],
  [true, false],
  [false, true],
  [false, false],
])('no other order has a lower cost (first stays: %s, last stays: %s)', (keepsFirst, keepsLast) => {
  const random = new Random(5)
  for (let round = 0; round < 20; round++) {
    const table = createCosts(7, random)
    const order = findBestOrder(table, { keepsFirst, keepsLast })
    const validOrders = [...permutations([...table.keys()])].filter(
      (one) => (!keepsFirst || one[0] === 0) && (!keepsLast || one[6] === 6),
    )
    expect(order.toSorted()).toEqual([...table.keys()])
    expect(costOf(table, order)).toBeCloseTo(
      Math.min(...validOrders.map((candidate) => costOf(table, candidate))),
      9,
    )
  }
})

test('one or two stops keep their order', () => {
  const ends = { keepsFirst: true, keepsLast: true }
  expect(findBestOrder([[0]], ends)).toEqual([0])
  expect(findBestOrder(createCosts(2, new Random(1)), ends)).toEqual([0, 1])
})
