import { expect, test } from 'vitest'
import createDistanceFunction from './createDistanceFunction'
import type Geometry from './Geometry'
import { geodesicDistance } from './geodesicUtils'
import { densify, distance, geodesicBuffer } from './geometryEngine'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { load, project } from './projection'

const mercator = { wkid: 102100 }
const corners = (x: number, y: number, size: number) => [
  [x, y],
  [x, y + size],
  [x + size, y + size],
  [x + size, y],
  [x, y],
]
const square = (x: number, y: number, size: number) => new Polygon(mercator).addRing(corners(x, y, size))
/** A square of land around a lake. */
const area = square(0, 6_000_000, 90_000).addRing(corners(30_000, 6_030_000, 30_000).toReversed())
const road = new Polyline(mercator).addPath(corners(0, 6_000_000, 90_000).slice(0, 4))

test.each<[string, Geometry]>([
  ['an area with a hole', area],
  ['a line', road],
  ['a point', new Point([45_000, 6_045_000], mercator)],
])('distances from %s to many geometries are the same as if measured one by one', (_, geometry) => {
  const distanceTo = createDistanceFunction(geometry, 9036)
  for (const [x, y] of [
    [10_000, 6_010_000],
    [45_000, 6_044_000],
    [-20_000, 6_020_000],
    [120_000, 6_150_000],
    [88_000, 6_089_000],
  ] as const)
    for (const other of [new Point([x, y], mercator), square(x, y, 5000), square(x, y, 60_000)])
      expect(distanceTo(other)).toBeCloseTo(distance(geometry, other, 9036), 1)
})

test('distances across the date line are short', () => {
  const land = square(19_900_000, 0, 100_000)
  expect(createDistanceFunction(land, 9036)(new Point([-20_000_000, 50_000], mercator))).toBeLessThan(100)
})

test('in an unknown coordinate system, distances are those on the map', () => {
  const wkid = 999_999
  const [point, other] = [new Point([0, 0], { wkid }), new Point([3000, 0], { wkid })]
  const buffer = geodesicBuffer(point, 1, 9036)!
  expect(buffer.getExtent()!.xmax).toBeCloseTo(1000)
  expect([distance(point, other, 9036), createDistanceFunction(buffer, 9036)(other)]).toEqual([
    3,
    expect.closeTo(2),
  ])
})

test.each([
  [4326, [25, 61]],
  [102100, [25, 61]],
  [3395, [25, 61]],
  [6933, [25, 61]],
  [102003, [-149.9, 61.2]],
  [3338, [179.995, 52]],
])('buffers and distances are correct on the ground in system %i', async (wkid, position) => {
  await load({ wkid })
  const center = project(new Point(position), { wkid })
  const toPoints = (area: Polygon) => area.rings[0]!.map((corner) => new Point(corner, { wkid }))
  const distances = toPoints(geodesicBuffer(center, 1000)!).map((corner) => geodesicDistance(center, corner))
  expect([Math.min(...distances), Math.max(...distances)]).toEqual([
    expect.closeTo(1000, 0),
    expect.closeTo(1000, 0),
  ])

  const [x, y] = position as [number, number]
  const polygon = project(
    new Polygon().addRing([
      [x - 0.01, y - 0.01],
      [x + 0.01, y + 0.02],
      [x + 0.02, y - 0.01],
      [x - 0.01, y - 0.01],
    ]),
    { wkid },
  )
  const borderPoints = toPoints(densify(polygon, polygon.getExtent()!.getWidth() / 2000))
  for (const other of [new Point([x - 0.01, y - 0.02]), new Point([x + 0.05, y + 0.004])]) {
    const projected = project(other, { wkid })
    const nearest = Math.min(...borderPoints.map((borderPoint) => geodesicDistance(projected, borderPoint)))
    expect(createDistanceFunction(polygon, 9001)(projected) / nearest).toBeCloseTo(1, 2)
    expect(distance(polygon, projected, 9001) / nearest).toBeCloseTo(1, 2)
  }
  expect(createDistanceFunction(polygon, 9001)(center)).toBe(0)
})

test('on a floor plan without a known location, distances are those on the plan', () => {
  const plan = { wkt: 'LOCAL_CS["Ground floor"]' }
  const [door, desk] = [new Point([0, 0], plan), new Point([3, 4], plan)]
  const wall = new Polyline({
    paths: [
      [
        [0, 0],
        [0, 9],
      ],
    ],
    spatialReference: plan,
  })
  expect([distance(door, desk, 9001), createDistanceFunction(wall, 9001)(desk)]).toEqual([5, 3])
  expect(geodesicBuffer(door, 5)!.getExtent()!.getWidth()).toBeCloseTo(10)
})
