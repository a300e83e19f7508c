import { expect, test } from 'vitest'
import placeNames from './placeNames'
import Taken, { type Box } from './Taken'

test('no name lies over another feature of its layer', () => {
  const taken = new Taken()
  const markerOf = (x: number): Box => [x - 5, -5, x + 5, 5]
  const nameOf = (x: number): Box => [x + 6, -5, x + 66, 5]
  const place = (_: string, x: number) => {
    const box = nameOf(x)
    if (taken.has(box)) return null
    taken.add(box)
    return x
  }
  const placed = [...placeNames([0, 40, 200], ['name'], (x) => taken.add(markerOf(x)), place)]
  expect(placed.filter(Number.isInteger)).toEqual([40, 200])
})
