import Extent from 'corvane/geometry/Extent'
import Point from 'corvane/geometry/Point'
import { expect, test } from 'vitest'
import cellsOf, { type Cell } from './cellsOf'

const pointAt = (x: number, y: number) => ({ geometry: new Point(x, y, 4326), name: `${x} ${y}` })
/** A view of 250 by 200 pixels, with 10 pixels per degree. */
const view = (xmin: number, wrapAround180 = true) => ({
  extent: new Extent(xmin, 0, xmin + 25, 20, 4326),
  width: 250,
  height: 200,
  wrapAround180,
})
const names = (cells: Cell<{ name: string }>[]) => cells.map(({ members }) => members.map(({ name }) => name))

test('each point in the view is in one cell, and cells are listed from the top left', () => {
  const features = [
    pointAt(10, 10),
    pointAt(25, 0),
    pointAt(0, 20),
    pointAt(9.9, 10.1),
    pointAt(25.1, 5),
    pointAt(24, -0.1),
    pointAt(20, 10),
  ]
  const cells = cellsOf([...features, { geometry: null, name: '' }], view(0), 100)
  expect(names(cells)).toEqual([['0 20', '9.9 10.1'], ['10 10'], ['25 0', '20 10']])
  expect(cells[0]).toMatchObject({ x: 4.95, y: 15.05 })
})

test('a view across the date line has the points on both sides, and no others', () => {
  const features = [pointAt(179, 5), pointAt(-179, 5), pointAt(0, 5), pointAt(-160, 5), pointAt(160, 5)]
  const cells = cellsOf(features, view(170), 200)
  expect(names(cells)).toEqual([['179 5', '-179 5']])
  expect(cells[0]?.x).toBeCloseTo(180)
  expect(names(cellsOf(features, view(170, false), 200))).toEqual([['179 5']])
})

test('50,000 points are grouped in less than 50 ms', () => {
  const features = Array.from({ length: 50_000 }, (_, i) => pointAt((i * 7.3) % 25, (i * 3.1) % 20))
  // Take the fastest of ten runs, because other tests run at the same time.
  const times = Array.from({ length: 10 }, () => {
    const start = performance.now()
    const cells = cellsOf(features, view(0), 100)
    const time = performance.now() - start
    expect(cells.flatMap(({ members }) => members)).toHaveLength(50_000)
    return time
  })
  expect(Math.min(...times)).toBeLessThan(50)
})
