import { expect, test } from 'vitest'
import { Random } from '../database/town'
import chooseFacilities from './chooseFacilities'

test('no other selection of facilities serves the demand at a lower cost', () => {
  const random = new Random(11)
  for (let round = 0; round < 20; round++) {
    const costs = Array.from({ length: 8 }, () => Array.from({ length: 30 }, () => random.next()))
    const demand = Array.from({ length: 30 }, () => 1 + random.next())
    const totalOf = (chosen: number[]) =>
      demand.reduce((sum, own, place) => sum + own * Math.min(...chosen.map((one) => costs[one][place])), 0)
    const chosen = chooseFacilities({ costs, demand, required: 1, count: 2, penalty: 100, onlyCovers: false })
    expect(chosen).toContain(0)
    const all = [1, 2, 3, 4, 5, 6, 7].flatMap((a) => [1, 2, 3, 4, 5, 6, 7].map((b) => totalOf([0, a, b])))
    expect(totalOf(chosen)).toBeCloseTo(Math.min(...all), 9)
  }
})
