import { expect, test, vi } from 'vitest'
import commonExtent, { narrowExtent } from './commonExtent'
import Extent from './Extent'
import Polygon from './Polygon'

const square = (x: number, size = 1) => [
  [x, 0],
  [x, size],
  [x + size, size],
  [x, 0],
]
const areas = (...lefts: number[]) => new Polygon({ rings: lefts.map((x) => square(x)) })
const getRange = ({ xmin, xmax }: Extent) => [xmin, xmax]

test.each([
  ['on the same side of the date line', [-20, 60], [-20, 61]],
  ['on both sides of the date line', [177, -180], [177, 181]],
  ['from Attu to Maine', [172, -180, -160, -70], [172, 291]],
])('finds the narrowest extent around locations %s', (_, longitudes, range) => {
  expect(getRange(commonExtent([areas(...longitudes)])!)).toEqual(range)
  expect(getRange(commonExtent(longitudes.map((x) => areas(x)))!)).toEqual(range)
})

test.each([
  ['near the date line', [177, -180], [177, 181]],
  ['from Attu to Maine', [172, -160, -70], [172, 291]],
  ['around the world', [-180, -0.5, 179], [-180, 180]],
])('finds the extent of a service’s features %s', async (_, longitudes, [west = 0, east = 0]) => {
  const hasAny = vi.fn(async ({ xmin, xmax }: Extent) => longitudes.some((x) => x <= xmax && x + 1 >= xmin))
  const extent = await narrowExtent(new Extent(-180, -10, 180, 10, 4326), hasAny)
  expect([extent.ymin, extent.ymax]).toEqual([-10, 10])
  // The extent contains all features, and is only slightly wider.
  const tolerance = (east - west) / 8
  expect(west - extent.xmin).toBeGreaterThanOrEqual(0)
  expect(west - extent.xmin).toBeLessThan(tolerance + 1)
  expect(extent.xmax - east).toBeGreaterThanOrEqual(0)
  expect(extent.xmax - east).toBeLessThan(tolerance + 1)
  expect(hasAny.mock.calls.length).toBeLessThan(30)
})

test('if no narrower extent is possible, no requests are sent', async () => {
  const extent = new Extent(-20, 0, 60, 1, 4326)
  expect(await narrowExtent(extent, () => Promise.reject(new Error('Asked')))).toBe(extent)
})
