import Extent from 'corvane/geometry/Extent'
import Multipoint from 'corvane/geometry/Multipoint'
import Point from 'corvane/geometry/Point'
import Polyline from 'corvane/geometry/Polyline'
import type CorvaneMap from 'corvane/map'
import SpatialReference from 'corvane/SpatialReference'
import { expect, test, vi } from 'vitest'
import '../testPage'
import { combineGeometries, restoreToDefaultWebMapExtent } from './geometry'

const point = new Point([1, 2], new SpatialReference(4326))
const mercatorPoint = new Point([1, 2], new SpatialReference(3857))
const points = new Multipoint({
  points: [
    [3, 4],
    [5, 6],
  ],
  spatialReference: { wkid: 4326 },
})
const line = new Polyline({
  paths: [
    [
      [0, 0],
      [1, 1],
    ],
  ],
  spatialReference: { wkid: 4326 },
})
const extent = new Extent(0, 0, 2, 1, 4326)

test('geometries of the same type and coordinate system are combined into one', () => {
  for (const list of [null, [], [point, line], [point, mercatorPoint]])
    expect(combineGeometries(list)).toBeNull()
  expect(combineGeometries([extent])).toBe(extent)
  expect(combineGeometries([point, points])!.toJson()).toMatchObject({
    points: [
      [1, 2],
      [3, 4],
      [5, 6],
    ],
  })
  expect(combineGeometries([line, line])!.toJson()).toMatchObject({ paths: [{}, {}] })
  expect(combineGeometries([extent, extent])!.toJson()).toMatchObject({
    rings: [{ length: 5 }, { length: 5 }],
  })
})

const response = {
  itemInfo: {
    item: {
      extent: [
        [-180, -90],
        [180, 90],
      ] as [[number, number], [number, number]],
    },
  },
}

test('a web map returns to the extent of its item, even if that reaches the poles', async () => {
  const setExtent = vi.fn(async (_extent: Extent) => {})
  const map = (wkid: number) =>
    ({
      declaredClass: 'corvane.Map',
      spatialReference: new SpatialReference(wkid),
      setExtent,
    }) as unknown as CorvaneMap
  await restoreToDefaultWebMapExtent(map(4326), response)
  expect(setExtent.mock.lastCall![0]).toMatchObject({ xmin: -180, ymax: 90 })
  await restoreToDefaultWebMapExtent(map(102100), response)
  const { ymin, ymax, xmax } = setExtent.mock.lastCall![0]
  expect([ymin, ymax, xmax].every(Number.isFinite)).toBe(true)
  expect(ymax).toBeGreaterThan(2e7)

  await expect(restoreToDefaultWebMapExtent({} as CorvaneMap, response)).rejects.toThrow('Invalid map.')
  await expect(restoreToDefaultWebMapExtent(map(4326), {})).rejects.toThrow('Invalid itemInfo')
  await expect(restoreToDefaultWebMapExtent(map(4326), { itemInfo: {} })).rejects.toThrow(
    'Invalid itemInfo.item.extent',
  )
})
