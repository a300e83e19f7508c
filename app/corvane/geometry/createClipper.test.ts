import { expect, test } from 'vitest'
import createClipper from './createClipper'
import { buffer, difference, intersect, planarArea } from './geometryEngine'
import Point from './Point'
import Polygon from './Polygon'

const square = (x: number, y: number, size: number) =>
  new Polygon({ wkid: 102100 }).addRing([
    [x, y],
    [x, y + size],
    [x + size, y + size],
    [x + size, y],
    [x, y],
  ])

const circle = buffer(new Point([0, 0], { wkid: 102100 }), 50)!
const holed = square(-50, -50, 100).addRing([
  [-30, -30],
  [30, -30],
  [30, 30],
  [-30, 30],
  [-30, -30],
])

test.each([
  ['a round area', circle],
  ['an area with a hole', holed],
  ['an area with a notch', difference(square(-50, -50, 100), square(-10, -60, 20)) as Polygon],
])('clipping to %s gives the same result as an intersection', (_, area) => {
  const clip = createClipper(area)
  for (const position of [-80, -60, -40, -20, 0, 20])
    for (const size of [5, 45, 200]) {
      const other = square(position, position, size)
      const sizes = [clip(other), intersect(other, area)].map((part) => part && planarArea(part as Polygon))
      expect(sizes[0] ?? 0).toBeCloseTo(sizes[1] ?? 0)
    }
})
