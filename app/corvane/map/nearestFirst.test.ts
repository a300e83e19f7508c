import { expect, test } from 'vitest'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import { project } from '../geometry/projection'
import Graphic from '../graphic'
import SpatialReference from '../SpatialReference'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import nearestFirst from './nearestFirst'

const reference = new SpatialReference(102100)
const mark = (x: number, size: number) =>
  new Graphic(new Point(x, 0, reference), new SimpleMarkerSymbol('circle', size), { size })

test.each([
  ['the larger of marks that lie on one another', 0, [0.2, 5], [1, 16], 16],
  ['a small mark on the side of a large one', 5, [5, 5], [0, 16], 5],
  ['what is hit, before what is near', 12, [14, 5], [0, 16], 5],
])('a click selects %s', (_, x, small, large, first) => {
  const marks = [small, large].map(([place, size]) => mark(place!, size!))
  const found = () => nearestFirst([marks], new Point(x, 0, reference), 1)[0]!.attributes['size']
  expect(found()).toBe(first)
  // Features from files are in degrees.
  for (const one of marks) one.setGeometry(project(one.geometry!, { wkid: 4326 }))
  expect(found()).toBe(first)
})

test('the polygon that contains the click comes before a neighbor with a closer edge', () => {
  const box = (west: number) =>
    new Graphic(
      new Polygon({
        rings: [
          [
            [west, 0],
            [west, 10],
            [west + 10, 10],
            [west + 10, 0],
            [west, 0],
          ],
        ],
      }),
    )
  const [neighbour, holder] = [box(-10), box(0)]
  expect(nearestFirst([[neighbour, holder]], new Point(0.5, 5), 1)).toEqual([holder, neighbour])
})
