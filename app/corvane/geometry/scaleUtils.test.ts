import { expect, it } from 'vitest'
import SpatialReference from '../SpatialReference'
import Extent from './Extent'
import { geodesicDistance } from './geodesicUtils'
import Point from './Point'
import { load, project } from './projection'
import { getGroundScale, getScale, metresAcross } from './scaleUtils'
import { geographicToWebMercator } from './webMercatorUtils'

it.each([
  [0, 1],
  [60, 0.5],
])('web Mercator at latitude %i: the ground has %d of the length that the scale says', (latitude, part) => {
  const { x, y } = geographicToWebMercator(new Point(10, latitude))
  const map = { extent: new Extent(x - 500, y - 300, x + 500, y + 300, 102100), width: 1000 }
  expect(getGroundScale(map) / getScale(map)).toBeCloseTo(part, 2)
})

it('tells the scale of any system on the ground, as print services write it', async () => {
  const zone = new SpatialReference(32614)
  await load(zone)
  const around = (x: number, y: number, half: number, reference: SpatialReference) => ({
    extent: new Extent(x - half, y - half, x + half, y + half, reference),
    width: 1000,
  })
  const stretchOf = (map: ReturnType<typeof around>) => getScale(map) / getGroundScale(map)
  // The middle of a zone is drawn a little smaller than it is.
  expect(stretchOf(around(500_000, 4_500_000, 500, zone))).toBeCloseTo(0.9996, 6)
  expect(stretchOf(around(-96.7, 40.8, 0.01, new SpatialReference(4326)))).toBeCloseTo(1.00243, 5)
})

it.each([
  [4326, [25, 61]],
  [102100, [25, 61]],
  [3395, [25, 61]],
  [6933, [25, 61]],
  [102003, [-149.9, 61.2]],
  [3338, [179.9999, 52]],
])(
  'knows in system %i how far it is on the ground from one side of the map to the other',
  async (wkid, place) => {
    const reference = new SpatialReference(wkid)
    await load(reference)
    const { x, y } = project(new Point(place), reference)
    const half = reference.isGeographic() ? 0.01 : 1000
    const extent = new Extent(x - half, y - half, x + half, y + half, reference)
    const [west, east] = [x - half, x + half].map((x) =>
      project(new Point([x, y], reference), { wkid: 4326 }),
    )
    expect(metresAcross(extent, 0.5) / geodesicDistance(west!, east!)).toBeCloseTo(1, 4)
  },
)

it('measures at the edge of the world where a map shows more than that', () => {
  const all = new Extent(-4e7, -4e7, 4e7, 4e7, new SpatialReference(102100))
  const atEdge = metresAcross(all, 0.5 + 20_037_508 / 8e7)
  expect(atEdge / metresAcross(all, 0.5)).toBeCloseTo(0.0866, 3)
  for (const below of [0, 0.9, 1]) expect(metresAcross(all, below) / atEdge).toBeCloseTo(1, 4)
})
