import { expect, test } from 'vitest'
import { Random } from '../database/town'
import bestOrder, { type CostTable } from './bestOrder'

/** The costs between random places. The way there and the way back can differ. */
function places(count: number, random: Random): CostTable {
  const all = Array.from({ length: count }, () => [random.next(), random.next()])
  return all.map(([x, y]) =>
    all.map(([otherX, otherY]) => Math.abs(x - otherX) + Math.abs(y - otherY) + 0.1 * random.next()),
  )
}

const costOf = (table: CostTable, order: number[]) =>
  order.slice(1).reduce((sum, place, index) => sum + table[order[index]][place], 0)

function* orders(places: number[]): Iterable<number[]> {
  if (!places.length) yield []
  for (const first of places)
    for (const rest of orders(places.filter((place) => place !== first))) yield [first, ...rest]
}

test.each([
  [true, true],
  [true, false],
  [false, true],
  [false, false],
])('no other order has a lower cost (first stays: %s, last stays: %s)', (keepsFirst, keepsLast) => {
  const random = new Random(5)
  for (let round = 0; round < 20; round++) {
    const table = places(7, random)
    const order = bestOrder(table, { keepsFirst, keepsLast })
    const all = [...orders([...table.keys()])].filter(
      (one) => (!keepsFirst || one[0] === 0) && (!keepsLast || one[6] === 6),
    )
    expect(order.toSorted()).toEqual([...table.keys()])
    expect(costOf(table, order)).toBeCloseTo(Math.min(...all.map((one) => costOf(table, one))), 9)
  }
})

test('one or two stops keep their order', () => {
  const ends = { keepsFirst: true, keepsLast: true }
  expect(bestOrder([[0]], ends)).toEqual([0])
  expect(bestOrder(places(2, new Random(1)), ends)).toEqual([0, 1])
})
