import { expect, test } from 'vitest'
import type { Position, Shape } from '../database/Table'
import toBinary from '../database/wkb'
import { pickNear } from './pickNear'

const bytesOf = (...shapes: Shape[]) => Buffer.from(shapes.map(toBinary).join(''), 'hex')
const point = (...coordinates: Position) => ({ type: 'Point', coordinates }) as const
const line = (...coordinates: Position[]) => ({ type: 'LineString', coordinates }) as const
const degree = 110_574.4
const coast = line(...Array.from({ length: 3000 }, (_, index): Position => [index / 1000, 0]))

test.each<[string, Shape, Shape, number]>([
  ['between two points', point(16, 0), point(16, 1), degree],
  ['from a point to the middle of a segment', line([10, 0], [12, 0]), point(11, 1), degree],
  ['from a point to a detailed line', coast, point(1.5, 1), degree],
  ['from the end of a detailed line', coast, line([2.999, -1], [9, -1]), degree],
  ['across the date line', point(179.5, 0), point(-179.5, 0), 111_319.5],
  ['across a pole', point(0, 85), point(180, 85), 1_116_911.2],
  [
    'from a point to the hole around it',
    { type: 'Polygon', coordinates: [coast.coordinates, line([5, 1], [6, 1], [5, 2]).coordinates] },
    point(5, 0.5),
    degree / 2,
  ],
])('distances are measured on the ground: %s', (_, area, shape, distance) => {
  const isNear = (meters: number) => pickNear(bytesOf(area), bytesOf(shape), meters)
  expect([isNear(distance - 1), isNear(distance + 1)]).toEqual([[false], [true]])
})

test('lines that cross are near each other, and an empty shape is near nothing', () => {
  const shapes = bytesOf(line([1.5, -9], [1.5, 9]), { type: 'Polygon', coordinates: [] }, point(1.5, 9))
  expect(pickNear(bytesOf(coast), shapes, 0.1)).toEqual([true, false, false])
})
