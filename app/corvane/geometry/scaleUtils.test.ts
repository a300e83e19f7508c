import { expect, it } from 'vitest'
import SpatialReference from '../SpatialReference'
import Extent from './Extent'
import { geodesicDistance } from './geodesicUtils'
import Point from './Point'
import { load, project } from './projection'
import { getGroundScale, getScale, metersAcross } from './scaleUtils'
import { geographicToWebMercator } from './webMercatorUtils'

it.each([
  [0, 1],
  [60, 0.5],
])(
  'in web Mercator at latitude %i, distances on the ground are %d times what the scale says',
  (latitude, factor) => {
    const { x, y } = geographicToWebMercator(new Point(10, latitude))
    const map = { extent: new Extent(x - 500, y - 300, x + 500, y + 300, 102100), width: 1000 }
    expect(getGroundScale(map) / getScale(map)).toBeCloseTo(factor, 2)
  },
)

it('returns the scale on the ground in any system, like print services do', async () => {
  const zone = new SpatialReference(32614)
  await load(zone)
  const createView = (x: number, y: number, half: number, reference: SpatialReference) => ({
    extent: new Extent(x - half, y - half, x + half, y + half, reference),
    width: 1000,
  })
  const getDistortion = (map: ReturnType<typeof createView>) => getScale(map) / getGroundScale(map)
  // At the center of a zone, everything is drawn slightly too small.
  expect(getDistortion(createView(500_000, 4_500_000, 500, zone))).toBeCloseTo(0.9996, 6)
  expect(getDistortion(createView(-96.7, 40.8, 0.01, new SpatialReference(4326)))).toBeCloseTo(1.00243, 5)
})

it.each([
  [4326, [25, 61]],
  [102100, [25, 61]],
  [3395, [25, 61]],
  [6933, [25, 61]],
  [102003, [-149.9, 61.2]],
  [3338, [179.9999, 52]],
])('measures the distance on the ground across a map in system %i', async (wkid, position) => {
  const reference = new SpatialReference(wkid)
  await load(reference)
  const { x, y } = project(new Point(position), reference)
  const half = reference.isGeographic() ? 0.01 : 1000
  const extent = new Extent(x - half, y - half, x + half, y + half, reference)
  const [west, east] = [x - half, x + half].map((x) => project(new Point([x, y], reference), { wkid: 4326 }))
  expect(metersAcross(extent, 0.5) / geodesicDistance(west!, east!)).toBeCloseTo(1, 4)
})

it('measures at the edge of the world if the map shows more than the world', () => {
  const extent = new Extent(-4e7, -4e7, 4e7, 4e7, new SpatialReference(102100))
  const atEdge = metersAcross(extent, 0.5 + 20_037_508 / 8e7)
  expect(atEdge / metersAcross(extent, 0.5)).toBeCloseTo(0.0866, 3)
  for (const fraction of [0, 0.9, 1]) expect(metersAcross(extent, fraction) / atEdge).toBeCloseTo(1, 4)
})
