import { expect, it } from 'vitest'
import Polygon from '../../../geometry/Polygon'
import Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import listConflicts from './listConflicts'

const layer = { objectIdField: 'ID', fields: [], getField: () => undefined } as unknown as FeatureLayer

/** Whether the stored state counts as someone else's change. */
function isConflict(before: object, now: object, shapes: (Polygon | null)[] = [null, null]): boolean {
  const [expected, stored] = [before, now].map(
    (values, index) => new Graphic(shapes[index], null, { ID: 1, ...values }),
  ) as [Graphic, Graphic]
  return listConflicts(layer, [{ before: expected }], new Map([[1, stored]])).length > 0
}

it.each([
  ['a time that is ten minutes later', 1_750_000_000_000, 1_750_000_600_000, true],
  ['a fraction that was rounded', 0.1, 0.10000000149011612, false],
  ['an empty string instead of null', null, '', false],
  ['null instead of 0', 0, null, true],
])("tells whether %s is someone else's change", (_, before, now, expected) => {
  expect(isConflict({ VALUE: before }, { VALUE: now })).toBe(expected)
})

const makePolygon = (...rings: number[][][]) => new Polygon({ rings, spatialReference: { wkid: 102100 } })
const circle = Array.from({ length: 400 }, (_, index) => {
  const angle = (index / 400) * 2 * Math.PI
  return [1000 * Math.cos(angle), 1000 * Math.sin(angle)]
})
const dentedCircle = circle.map(([x, y], index) => (index === 50 ? [x! - 3, y! - 3] : [x!, y!]))
const close = (ring: number[][]) => [...ring, ring[0]!]
const startAt = (ring: number[][], start: number) => close([...ring.slice(start), ...ring.slice(0, start)])

const dateLine = Math.PI * 6378137
const makeBand = (west: number, east: number) =>
  makePolygon([
    [west, 0],
    [west, 10],
    [east, 10],
    [east, 0],
    [west, 0],
  ])

it.each([
  [
    'a ring that starts at another vertex',
    makePolygon(close(circle)),
    makePolygon(startAt(circle, 7)),
    false,
  ],
  [
    'a shape that was moved across the date line',
    makeBand(dateLine - 100, dateLine + 50),
    makePolygon(...makeBand(dateLine - 100, dateLine).rings, ...makeBand(-dateLine, 50 - dateLine).rings),
    false,
  ],
  ['a shape with one moved vertex', makePolygon(close(circle)), makePolygon(close(dentedCircle)), true],
  [
    'a flat shape that the service has repaired',
    makePolygon(
      [
        [0, 0],
        [-12, 9],
        [-4, 3],
        [0, 0],
      ],
      [
        [0, 0],
        [36, -27],
        [28, -21],
        [4, -3],
        [0, 0],
      ],
    ),
    makePolygon(
      [
        [36, -27],
        [12, -9],
        [28, -21],
        [36, -27],
      ],
      [
        [0, 0],
        [12, -9],
        [4, -3],
        [0, 0],
      ],
      [
        [0, 0],
        [-4, 3],
        [-12, 9],
        [0, 0],
      ],
    ),
    false,
  ],
])("tells whether %s is someone else's change", (_, before, now, expected) => {
  expect(isConflict({}, {}, [before, now])).toBe(expected)
})
