import { expect, it } from 'vitest'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import Polyline from '../geometry/Polyline'
import { nearestOn } from './snapping'

const all = { snapToPoint: true, snapToVertex: true, snapToEdge: true }
const line = new Polyline({ paths: [[[0, 0], [10, 0], [10, 10]]] }) // biome-ignore format: positions
const area = new Polygon({ rings: [[[0, 0], [0, 9], [9, 9], [9, 0], [0, 0]]] }) // biome-ignore format: positions

it.each([
  ['a point in reach', new Point(1, 1), [2, 1], {}, { x: 1, y: 1 }],
  ['a point out of reach', new Point(1, 1), [5, 1], {}, null],
  ['a corner before its edges', line, [9, 0.5], {}, { x: 10, y: 0 }],
  ['an edge', line, [5, 1], {}, { x: 5, y: 0 }],
  ['corners alone', line, [5, 1], { snapToEdge: false }, null],
  ['an edge where corners are off', line, [9, 0.5], { snapToVertex: false }, { x: 9, y: 0 }],
  ['an edge of an area, from inside', area, [4, 8], {}, { x: 4, y: 9 }],
])('holds the pointer to %s', (_, geometry, [x, y], targets, place) => {
  expect(nearestOn(geometry, { x: x!, y: y! }, 2, { ...all, ...targets })).toEqual(place)
})
