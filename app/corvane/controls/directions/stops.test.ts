import { expect, it, test } from 'vitest'
import Point from '../../geometry/Point'
import Graphic from '../../graphic'
import {
  addStop,
  applySolvedStops,
  countStops,
  type DirectionsStop,
  getLabelAt,
  insertStops,
  moveStop,
  padStops,
  removeStop,
  type Stops,
  withKey,
  withoutEmpty,
} from './stops'

/** Capital letters are stops, "w" and "v" are waypoints, and "-" is an empty row. */
const createStop = (letter: string): DirectionsStop => {
  if (letter === '-') return { name: '' }
  const isWaypoint = letter > 'Z'
  return { name: letter, feature: new Graphic(new Point(0, 0, 4326), null, { isWaypoint }) }
}
const parseStops = (text: string): Stops => [...text].map((letter) => withKey(createStop(letter)))
const formatStops = (stops: Stops) => stops.map(({ name }) => name || '-').join('')

test.each([
  ['fills the first empty row', 'A--', undefined, 'AX-'],
  ['fills the empty row at its index', 'A--', 2, 'A-X'],
  ['is inserted before the stop at its index', 'AB', 1, 'AXB'],
  ['is added to the end of a full list', 'AB', undefined, 'ABX'],
])('a new stop %s', (_, before, index, after) => {
  expect(formatStops(addStop(parseStops(before), createStop('X'), index))).toBe(after)
})

it("a waypoint doesn't fill an empty row", () => {
  expect(formatStops(addStop(parseStops('A-B'), createStop('w'), 1))).toBe('Aw-B')
})

test.each([
  ['AwBvC', 2, 'AC'],
  ['AwBvC', 1, 'ABvC'],
  ['AwvBC', 0, 'BC'],
  ['AB', 1, 'A'],
])('from %s, removing stop %i also removes the waypoints beside it: %s', (before, index, after) => {
  expect(formatStops(removeStop(parseStops(before), index))).toBe(after)
})

test.each([
  ['AwBCvD', 0, 3, 'BCAD'],
  ['ABC', 2, 0, 'CAB'],
  ['AwBvC', 4, 2, 'ACB'],
  ['AwBC', 3, 2, 'ACB'],
])('in %s, moving stop %i to position %i gives %s', (before, from, to, after) => {
  expect(formatStops(moveStop(parseStops(before), from, to))).toBe(after)
})

test.each([
  ['-A-B-', 2, 'AB'],
  ['-B-', 2, '-B'],
  ['--', 2, '--'],
])('%s loses its empty rows, but keeps at least %i rows: %s', (before, minCount, after) => {
  expect(formatStops(withoutEmpty(parseStops(before), minCount))).toBe(after)
})

it('counts the stops for a route, and fills up the list with empty rows', () => {
  expect([
    countStops(parseStops('AwB-')),
    formatStops(padStops(parseStops('A'), 2)),
    formatStops(insertStops(parseStops('AB'), 1)),
  ]).toEqual([2, 'A-', 'AB'])
})

it('adopts the order of the response, and keeps the position of stops that it leaves out', () => {
  const stops = parseStops('ABCDE')
  const solvedStops = [0, 3, 1, 4].map((i) => ({ key: stops[i]!.key, feature: new Graphic() }))
  const result = applySolvedStops(stops, [...solvedStops, { key: -1, feature: new Graphic() }])
  expect(formatStops(result)).toBe('ADCBE')
  expect(result.map(({ key }) => key)).toEqual([0, 3, 2, 1, 4].map((i) => stops[i]!.key))
  expect(result[1]!.feature).toBe(solvedStops[1]!.feature)
})

const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'
test.each([
  ['AwB', 2, '1234567890', '2'],
  ['AB', 2, '0123456789', '3'],
  ['AB', 1, letters, 'B'],
  ['A'.repeat(27), 26, letters, 'AA'],
  ['A'.repeat(53), 52, letters, 'BA'],
  ['A'.repeat(703), 702, [...letters], 'AAA'],
  ['AB', -1, letters, ''],
  ['AB', 1, '', ''],
])('in %.5s…, the label of stop %i with the alphabet %.3s… is %s', (stops, index, alphabet, label) => {
  expect(getLabelAt(parseStops(stops), index, alphabet)).toBe(label)
})
