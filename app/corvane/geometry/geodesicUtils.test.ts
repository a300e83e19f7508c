import { expect, it } from 'vitest'
import Extent from './Extent'
import { geodesicAreas, geodesicDensify, geodesicLengths } from './geodesicUtils'
import { densify, geodesicArea } from './geometryEngine'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { getExtentForScale, getScale } from './scaleUtils'
import { geographicToWebMercator } from './webMercatorUtils'

it('measures lengths and areas on the ground, and finds the shortest path', () => {
  const flight = new Polyline({
    paths: [
      [
        [-74, 40.7],
        [139.7, 35.7],
      ],
    ],
  })
  const [miles] = geodesicLengths([flight], 'corvaneMiles')
  expect(miles).toBeCloseTo(6755, -1)
  expect(geodesicLengths([geographicToWebMercator(flight)], 'corvaneMiles')[0]).toBeCloseTo(miles!, 3)
  const route = geodesicDensify(flight, 100_000).paths[0]!
  expect(route.length).toBeGreaterThan(100)
  // The path passes near the pole, and continues across the date line without a jump.
  expect(Math.max(...route.map(([, latitude]) => latitude!))).toBeGreaterThan(65)
  expect(route.every(([x], index) => !index || Math.abs(x! - route[index - 1]![0]!) < 20)).toBe(true)
  expect(geodesicLengths([new Polyline({ paths: [route] })], 'corvaneMiles')[0]).toBeCloseTo(miles!, 3)

  const field = Polygon.fromExtent(new Extent(0, 0, 1, 1))
  const reversed = new Polygon({ rings: [field.rings[0]!.toReversed()] })
  const [area, negative] = geodesicAreas([field, reversed], 'corvaneAcres')
  expect(area).toBeCloseTo(3041566, -2)
  expect(negative).toBeCloseTo(-area!)
})

it.each([
  [[-100, -60, 100, 60], 0.4811],
  [[-170, -80, 170, 80], 0.9301],
  [[-180, -85, 180, 85], 0.9962],
  // This polygon continues across the date line.
  [[100, -60, 460, 85], 0.9311],
])(
  'the area of a polygon as large as %j is that of its inside, not that of the rest of the earth',
  ([x1, y1, x2, y2], share) => {
    const extent = new Extent(x1!, y1!, x2!, y2!)
    const polygon = densify(Polygon.fromExtent(extent), 1)
    const earth = 510_065_621.7
    expect(geodesicArea(polygon, 'corvaneSquareKilometers') / earth).toBeCloseTo(share!, 2)
  },
)

it('converts between scales and extents', () => {
  const extent = new Extent(0, 0, 1000, 500, { wkid: 102100 })
  const map = { extent, width: 500, spatialReference: extent.spatialReference }
  expect(getScale(map)).toBeCloseTo(7559.06, 1)
  const zoomed = getExtentForScale(map, 1000)
  expect(getScale(zoomed, 500)).toBeCloseTo(1000)
  expect(zoomed.getCenter()).toMatchObject({ x: 500, y: 250 })
})

it('finds centroids and draws circles', () => {
  const ring = [
    [0, 0],
    [0, 4],
    [4, 4],
    [4, 0],
    [0, 0],
  ]
  const hole = [
    [2, 1],
    [3, 1],
    [3, 3],
    [2, 3],
    [2, 1],
  ]
  expect(new Polygon({ rings: [ring, hole] }).getCentroid()!.x).toBeCloseTo((16 * 2 - 2 * 2.5) / 14)
  const map = {
    toMap: ({ x, y }: { x: number; y: number }) => new Point(x * 10, -y * 10, { wkid: 102100 }),
    spatialReference: new Point(0, 0, { wkid: 102100 }).spatialReference,
  }
  const circle = Polygon.createCircle({
    center: map.toMap({ x: 0, y: 0 }) as never,
    r: 48,
    numberOfPoints: 60,
    map,
  })
  expect(circle.rings[0]).toHaveLength(61)
  expect(circle.isClockwise(circle.rings[0]!)).toBe(true)
  expect(circle.getExtent()!.getWidth()).toBeCloseTo(960)
})
