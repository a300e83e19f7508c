import { expect, test } from 'vitest'
import { Random } from '../database/town'
import selectFacilities from './selectFacilities'

test('no other selection of facilities serves the demand at a lower cost', () => {
  const random = new Random(11)
  for (let round = 0; round < 20; round++) {
    const costs = Array.from({ length: 8 }, () => Array.from({ length: 30 }, () => random.next()))
    const demand = Array.from({ length: 30 }, () => 1 + random.next())
    const totalOf = (selected: number[]) =>
      demand.reduce(
        (sum, weight, index) =>
          sum + weight * Math.min(...selected.map((facility) => costs[facility][index])),
        0,
      )
    const selected = selectFacilities({
      costs,
      demand,
      requiredCount: 1,
      count: 2,
      penalty: 100,
      onlyCovers: false,
    })
    expect(selected).toContain(0)
    const all = [1, 2, 3, 4, 5, 6, 7].flatMap((a) => [1, 2, 3, 4, 5, 6, 7].map((b) => totalOf([0, a, b])))
    expect(totalOf(selected)).toBeCloseTo(Math.min(...all), 9)
  }
})
