import { Geodesic } from 'geographiclib-geodesic'
import { expect, test } from 'vitest'
import { Random } from '../database/town'
import giStar, { levelOf } from './giStar'
import interpolate from './interpolate'
import KdTree from './KdTree'
import addKernel from './kernelDensity'

test('Gi* matches the result of calculating its formula by hand', () => {
  // The mean is 2 and the standard deviation √3, so two neighbors with a sum of 6 are 1 deviation above it: (6 - 2 * 2)
  // / (√3 * √((4 * 2 - 4) / 3)).
  const pairs = [
    [0, 1],
    [0, 1],
    [2, 3],
    [2, 3],
  ]
  const spotAt = giStar([1, 1, 1, 5], (index) => pairs[index])
  const [cold, hot] = [spotAt(0), spotAt(3)]
  expect(hot.z).toBeCloseTo(1, 12)
  expect(cold.z).toBeCloseTo(-1, 12)
  expect(hot.p).toBeCloseTo(0.317311, 5)
  expect(hot.neighborCount).toBe(1)
  const same = giStar([4, 4, 4, 4], (index) => pairs[index])
  expect(pairs.map((_, index) => same(index).z)).toEqual([0, 0, 0, 0])
})

test.each([
  [1.64, 0],
  [1.65, 1],
  [1.97, 2],
  [-2.58, -3],
])('a score of %s is on level %s', (z, level) => {
  // Two-sided bounds of the normal distribution: 1.645, 1.960 and 2.576.
  const p = { 1.64: 0.10101, 1.65: 0.09894, 1.97: 0.04884, [-2.58]: 0.00988 }[z]!
  expect(levelOf({ z, p, neighborCount: 8 })).toBe(level)
})

test('an interpolated value weighs known values by the inverse square of their distances', () => {
  const valueAt = (one: number, other: number) =>
    interpolate(
      [
        { index: 0, distance: one },
        { index: 1, distance: other },
      ],
      [10, 20],
    )
  expect(valueAt(1, 2)).toBeCloseTo(12, 12)
  expect(valueAt(0, 3)).toBe(10)
  expect(valueAt(0, 0)).toBe(15)
})

test("the density around a point adds up to the point's weight", () => {
  const grid = { west: 0, south: 0, cellSize: 10, width: 101, height: 101 }
  const values = new Float64Array(101 * 101)
  addKernel(values, grid, { x: 505, y: 505, weight: 7, stretch: 1.25 }, 320)
  // Because of the stretch, a cell is 8 m wide on the ground.
  expect(values.reduce((sum, value) => sum + value * 64, 0)).toBeCloseTo(7, 2)
  expect(values[50 * 101 + 50]).toBeCloseTo((3 * 7) / (Math.PI * 320 ** 2), 12)
  expect(values[50 * 101 + 9]).toBe(0)
})

test('the nearest places are the same as with geodesics', () => {
  const random = new Random(3)
  const places = Array.from(
    { length: 400 },
    () => [random.next() * 360 - 180, random.next() * 178 - 89] as const,
  )
  const tree = new KdTree(places)
  for (const from of places.slice(0, 20)) {
    const distances = places.map((to) => Geodesic.WGS84.Inverse(from[1], from[0], to[1], to[0]).s12!)
    const nearest = tree.nearest(from, 5).map(({ index }) => distances[index])
    const sorted = distances.toSorted((a, b) => a - b)
    // The earth isn't quite a sphere, so places that are almost equally far away may be swapped.
    for (const [rank, distance] of nearest.entries())
      expect(distance).toBeLessThanOrEqual(sorted[rank] * 1.006 + 1)
    const within = tree.within(from, tree.nearest(from, 5)[4].distance)
    expect(within).toHaveLength(5)
  }
})
