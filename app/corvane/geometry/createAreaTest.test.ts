import { expect, test } from 'vitest'
import createAreaTest from './createAreaTest'
import Polygon from './Polygon'

const square = (from: number, to: number) => [
  [from, from],
  [from, to],
  [to, to],
  [to, from],
  [from, from],
]

test.each([
  [1, 1, true],
  [0, 5, true],
  [5, 5, false],
  [4, 5, true],
  [25, 25, true],
  [15, 15, false],
])('a polygon of two parts with a hole contains %d, %d: %s', (x, y, isWithin) => {
  const area = new Polygon({ rings: [square(0, 10), square(4, 6), square(20, 30)] })
  expect(createAreaTest(area)({ x, y })).toBe(isWithin)
})
