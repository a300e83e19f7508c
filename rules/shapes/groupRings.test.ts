import { expect, test } from 'vitest'
import groupRings from './groupRings'
import { signedArea } from './rings'

/** A clockwise ring. */
const square = (x: number, y: number, side: number) => [
  [x, y],
  [x, y + side],
  [x + side, y + side],
  [x + side, y],
  [x, y],
]
const [land, lake, island, pond] = [
  square(0, 0, 90),
  square(10, 10, 40),
  square(20, 20, 20),
  square(25, 25, 5),
]
const [otherLake, otherLand] = [square(50, 10, 20), square(200, 0, 30)]
const nested = [[land, lake, otherLake], [island, pond], [otherLand]]

const areasOf = (polygons: number[][][][]) =>
  polygons.map((rings) => rings.map((ring) => Math.abs(signedArea(ring))).join(' ')).sort()

test.each([
  ['only holes counterclockwise, as in the services', (isHole: boolean) => isHole],
  ['only holes clockwise', (isHole: boolean) => !isHole],
  ['all clockwise', () => false],
  ['all counterclockwise', () => true],
])('holes are found by how rings are nested, whatever their direction: %s', (_, isReversed) => {
  const rings = nested.flatMap((rings) =>
    rings.map((ring, index) => (isReversed(index > 0) ? ring.toReversed() : ring)),
  )
  expect(areasOf(groupRings(rings))).toEqual(areasOf(nested))
})

test('a polygon that fills a hole isn’t a hole itself, wherever its ring starts', () => {
  const enclave = [...lake.slice(2), ...lake.slice(1, 3)]
  const filled = [[land, lake], [enclave, pond], [pond]]
  const rings = filled.flatMap((rings) => rings.map((ring, index) => (index ? ring.toReversed() : ring)))
  expect(areasOf(groupRings(rings))).toEqual(areasOf(filled))
  expect(areasOf(groupRings(rings.map((ring) => ring.toReversed())))).toEqual(areasOf(filled))
  // An island that was drawn twice, once in each direction, isn't a hole either.
  expect(groupRings([land, lake.toReversed(), island, island.toReversed()])).toHaveLength(3)
})

test('if rings cross, those in the opposite direction to the largest one are holes', () => {
  const crossing = square(80, 20, 20)
  for (const orient of [(ring: number[][]) => ring, (ring: number[][]) => ring.toReversed()]) {
    expect(groupRings([land, crossing].map(orient))).toHaveLength(2)
    expect(groupRings([land, crossing.toReversed()].map(orient))).toHaveLength(1)
    // An island that was dragged across the shore of its lake.
    expect(groupRings([land, lake.toReversed(), square(45, 30, 9)].map(orient))).toHaveLength(2)
  }
})

test('rings can touch, and a ring that occurs twice isn’t a hole in itself', () => {
  expect(groupRings([land, square(0, 10, 20)])).toHaveLength(1)
  expect(groupRings([land, square(10, 10, 20), square(30, 10, 20)])).toHaveLength(1)
  expect(groupRings([land, land])).toHaveLength(2)
  const [first, ...others] = square(90, 30, -20)
  expect(groupRings([land, [first!, first!, ...others]])).toHaveLength(1)
})

test('tens of thousands of parts take few steps, whether they are side by side or above each other', () => {
  for (const pointAt of [
    (index: number) => [index, 0],
    (index: number) => [0, index],
    (index: number) => [index % 200, index / 200],
  ]) {
    let steps = 0
    const parts = Array.from({ length: 20_000 }, (_, index) => {
      const [x, y] = pointAt(index) as [number, number]
      return square(x, Math.floor(y), 0.9)
    })
    expect(groupRings(parts, (count) => (steps += count))).toHaveLength(20_000)
    expect(steps).toBeLessThan(5_000_000)
  }
})

test('land cover with tens of thousands of holes, and a part in each, is read quickly', () => {
  const cells = Array.from({ length: 40_000 }, (_, index) => {
    const [x, y] = [10 * (index % 200), 10 * Math.floor(index / 200)]
    return [square(x + 1, y + 1, 8).reverse(), square(x + 2, y + 2, 3)]
  })
  const start = process.cpuUsage()
  expect(groupRings([square(0, 0, 3000), ...cells.flat()])).toHaveLength(40_001)
  // About 1.5 seconds, or 25 if each hole is compared with each part.
  expect(process.cpuUsage(start).user / 1e6).toBeLessThan(12)
})

test('the number of steps reflects the work for rings that all overlap each other', () => {
  let steps = 0
  const point = Array(4).fill([1, 1])
  groupRings(Array(1000).fill(point), (count) => (steps += count))
  expect(steps).toBeGreaterThan(5_000_000)
})
