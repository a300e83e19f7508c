import { expect, test } from 'vitest'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import { project } from '../geometry/projection'
import Graphic from '../graphic'
import SpatialReference from '../SpatialReference'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import sortNearestFirst from './sortNearestFirst'

const reference = new SpatialReference(102100)
const makeMarker = (x: number, size: number) =>
  new Graphic(new Point(x, 0, reference), new SimpleMarkerSymbol('circle', size), { size })

test.each([
  ['the larger of two markers on top of each other', 0, [0.2, 5], [1, 16], 16],
  ['a small marker on the edge of a large one', 5, [5, 5], [0, 16], 5],
  ['the marker under the click before one nearby', 12, [14, 5], [0, 16], 5],
])('a click selects %s', (_, x, small, large, first) => {
  const markers = [small, large].map(([markerX, size]) => makeMarker(markerX!, size!))
  const foundSize = () => sortNearestFirst([markers], new Point(x, 0, reference), 1)[0]!.attributes['size']
  expect(foundSize()).toBe(first)
  // Features from files are in degrees.
  for (const marker of markers) marker.setGeometry(project(marker.geometry!, { wkid: 4326 }))
  expect(foundSize()).toBe(first)
})

test('the polygon that contains the click comes before a neighbor with a closer edge', () => {
  const makeSquare = (west: number) =>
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
  const [neighbor, clickedSquare] = [makeSquare(-10), makeSquare(0)]
  expect(sortNearestFirst([[neighbor, clickedSquare]], new Point(0.5, 5), 1)).toEqual([
    clickedSquare,
    neighbor,
  ])
})
