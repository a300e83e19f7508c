import { expect, test, vi } from 'vitest'
import commonExtent, { narrowed } from './commonExtent'
import Extent from './Extent'
import Polygon from './Polygon'

const square = (x: number, size = 1) => [
  [x, 0],
  [x, size],
  [x + size, size],
  [x, 0],
]
const areas = (...places: number[]) => new Polygon({ rings: places.map((x) => square(x)) })
const endsOf = ({ xmin, xmax }: Extent) => [xmin, xmax]

test.each([
  ['on the same side of the date line', [-20, 60], [-20, 61]],
  ['on both sides of the date line', [177, -180], [177, 181]],
  ['from Attu to Maine', [172, -180, -160, -70], [172, 291]],
])('the narrowest extent around places %s', (_, places, ends) => {
  expect(endsOf(commonExtent([areas(...places)])!)).toEqual(ends)
  expect(endsOf(commonExtent(places.map((x) => areas(x)))!)).toEqual(ends)
})

test.each([
  ['near the date line', [177, -180], [177, 181]],
  ['from Attu to Maine', [172, -160, -70], [172, 291]],
  ['around the world', [-180, -0.5, 179], [-180, 180]],
])('the extent of a service’s features %s', async (_, places, [west = 0, east = 0]) => {
  const hasAny = vi.fn(async ({ xmin, xmax }: Extent) => places.some((x) => x <= xmax && x + 1 >= xmin))
  const found = await narrowed(new Extent(-180, -10, 180, 10, 4326), hasAny)
  expect([found.ymin, found.ymax]).toEqual([-10, 10])
  // The extent contains all features, and is only slightly wider.
  const slack = (east - west) / 8
  expect(west - found.xmin).toBeGreaterThanOrEqual(0)
  expect(west - found.xmin).toBeLessThan(slack + 1)
  expect(found.xmax - east).toBeGreaterThanOrEqual(0)
  expect(found.xmax - east).toBeLessThan(slack + 1)
  expect(hasAny.mock.calls.length).toBeLessThan(30)
})

test('if no narrower extent is possible, no requests are sent', async () => {
  const extent = new Extent(-20, 0, 60, 1, 4326)
  expect(await narrowed(extent, () => Promise.reject(new Error('Asked')))).toBe(extent)
})
