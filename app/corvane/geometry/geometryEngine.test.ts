import { describe, expect, it } from 'vitest'
import Extent from './Extent'
import geometryEngine, * as engine from './geometryEngine'
import Multipoint from './Multipoint'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { geographicToWebMercator, webMercatorToGeographic } from './webMercatorUtils'

const plane = { wkid: 32633 }

function box(xmin: number, ymin: number, xmax: number, ymax: number, wkid = 32633): Polygon {
  return Polygon.fromExtent(new Extent(xmin, ymin, xmax, ymax, { wkid }))
}

function line(...path: number[][]): Polyline {
  return new Polyline({ paths: [path], spatialReference: plane })
}

describe('planar operations', () => {
  it('recognizes holes by their location, whatever the direction of the rings', () => {
    const hole = box(2, 2, 4, 4).rings[0]!
    for (const ring of [hole, hole.toReversed()]) {
      const holed = new Polygon({ rings: [ring, ...box(0, 0, 10, 10).rings], spatialReference: plane })
      expect(engine.planarArea(holed)).toBe(96)
      const { rings } = engine.simplify(holed)!
      expect(rings.map((simplifiedRing) => holed.isClockwise(simplifiedRing))).toEqual([true, false])
      expect(engine.contains(holed, new Point(3, 3, plane))).toBe(false)
    }
  })

  it('accepts outlines that cross themselves', () => {
    const bow = new Polygon({
      rings: [
        [
          [0, 0],
          [10, 10],
          [10, 0],
          [0, 10],
          [0, 0],
        ],
      ],
      spatialReference: plane,
    })
    const simplified = engine.simplify(bow)!
    expect(simplified.rings).toHaveLength(2)
    expect(engine.planarArea(simplified)).toBeCloseTo(50)
    expect(engine.planarArea(engine.intersect(bow, box(0, 0, 5, 10)) as Polygon)).toBeCloseTo(25)
  })

  const [large, small] = [box(0, 0, 10, 10).rings[0]!, box(2, 2, 4, 4).rings[0]!]
  const stretched = small.map(([x, y]) => (x === 4 && y === 4 ? [14, 4] : [x!, y!])).toReversed()
  it.each([
    ['overlapping parts', [large, ...box(8, 8, 18, 18).rings], 196],
    [
      'a part in the bay of another part',
      [
        [
          [0, 0],
          [0, 9],
          [9, 9],
          [9, 6],
          [3, 6],
          [3, 3],
          [9, 3],
          [9, 0],
          [0, 0],
        ],
        ...box(5, 4, 8, 7).rings,
      ],
      69,
    ],
    [
      'an outline that continues past its start',
      [
        [
          [0, 0],
          [0, 10],
          [10, 10],
          [10, -2],
          [-2, -2],
          [-2, 2],
          [2, 2],
          [2, 0],
          [0, 0],
        ],
      ],
      128,
    ],
    ['a hole that extends beyond the outline', [large, stretched], 87.6],
  ])('repairs a polygon with %s', (_, rings, size) => {
    const simplified = engine.simplify(new Polygon({ rings, spatialReference: plane }))!
    expect(engine.planarArea(simplified)).toBeCloseTo(size)
  })

  it('combines areas', () => {
    const [a, b] = [box(0, 0, 10, 10), box(5, 5, 15, 15)]
    const area = (geometry: unknown) => engine.planarArea(geometry as Polygon)
    expect(area(engine.union(a, b))).toBe(175)
    expect(area(engine.union([a, b, box(20, 20, 21, 21)]))).toBe(176)
    expect(area(engine.intersect(a, b))).toBe(25)
    expect(area(engine.difference(a, b))).toBe(75)
    expect(engine.intersect(a, box(10, 0, 20, 10))).toBeNull()
    expect(engine.difference(a, box(-1, -1, 11, 11))).toBeNull()
    expect(engine.intersect(line([-5, 5], [25, 5]), a)).toMatchObject({
      type: 'polyline',
      paths: [
        [
          [0, 5],
          [10, 5],
        ],
      ],
    })
    expect(engine.union([new Point(1, 1, plane), new Point(2, 2, plane)])).toBeInstanceOf(Multipoint)
  })

  it('tests the spatial relations between geometries', () => {
    const area = box(0, 0, 10, 10)
    const cases: [keyof typeof geometryEngine, Polygon | Polyline | Point, boolean][] = [
      ['contains', box(1, 1, 2, 2), true],
      ['contains', box(9, 9, 12, 12), false],
      ['overlaps', box(9, 9, 12, 12), true],
      ['touches', box(10, 0, 12, 10), true],
      ['intersects', new Point(10, 10, plane), true],
      ['intersects', new Point(11, 10, plane), false],
      ['crosses', line([-1, 5], [5, 5]), true],
      ['equals', new Polygon({ rings: [area.rings[0]!.toReversed()], spatialReference: plane }), true],
    ]
    for (const [name, other, expected] of cases) {
      const test = geometryEngine[name] as (a: unknown, b: unknown) => boolean
      expect(test(area, other), name).toBe(expected)
    }
    expect(engine.within(box(1, 1, 2, 2), area)).toBe(true)
    expect(engine.equals(null, area)).toBe(false)
  })

  it('buffers and densifies geometries, and finds the nearest point', () => {
    expect(engine.planarArea(engine.buffer(new Point(0, 0, plane), 100, 9002)!)).toBeCloseTo(
      Math.PI * 30.48 ** 2,
      -1,
    )
    expect(engine.planarArea(engine.buffer(box(0, 0, 10, 10), -2)!)).toBe(36)
    expect(engine.buffer(box(0, 0, 10, 10), -6)).toBeNull()
    expect(engine.densify(line([0, 0], [10, 0]), 3).paths[0]).toHaveLength(5)
    expect(engine.nearestCoordinate(line([0, 0], [10, 0]), new Point(3, 4, plane))).toMatchObject({
      distance: 4,
      vertexIndex: 0,
      coordinate: { x: 3, y: 0 },
    })
  })
})

describe('on the ground', () => {
  it('creates buffers that are round at every latitude', () => {
    for (const latitude of [0, 45, 70, -85]) {
      const center = geographicToWebMercator(new Point(20, latitude))
      const ring = engine.geodesicBuffer(center, 50, 9036)!
      const lengths = ring.rings[0]!.map((position) =>
        engine.distance(center, new Point(position, center.spatialReference), 9036),
      )
      expect(Math.min(...lengths)).toBeGreaterThan(49.99)
      expect(Math.max(...lengths)).toBeLessThan(50.01)
    }
  })

  it('keeps a buffer in one piece across the date line and over a pole', () => {
    const buffer = engine.geodesicBuffer(new Point(179.9, 60), 100, 9036)!
    expect(buffer.getExtent()!.getWidth()).toBeLessThan(5)
    expect(engine.geodesicArea(buffer, 109414)).toBeCloseTo(31400, -2)
    expect(engine.contains(buffer, new Point(-179.9, 60))).toBe(true)
    expect(engine.contains(buffer, new Point(-170, 60))).toBe(false)
    const polar = engine.geodesicBuffer(new Point(0, 89), 500, 9036)!
    expect(polar.contains(new Point(0, 89.9))).toBe(true)
    expect(polar.contains(new Point(-179, 88))).toBe(true)
    expect(engine.geodesicArea(polar, 109414) / (Math.PI * 500 ** 2)).toBeCloseTo(1, 2)
  })

  it('buffers lines and areas, both small and large', () => {
    const cases = [
      [
        [10, 69.9],
        [10.2, 70],
      ],
      [
        [0, 50],
        [30, 50],
      ],
    ]
    for (const path of cases) {
      const road = new Polyline({ paths: [path] })
      const zone = engine.geodesicBuffer(road, 20, 9036)!
      const nearbyPoint = new Point(path[0]![0]! + 0.05, path[0]![1]! - 0.16)
      expect(engine.contains(zone, nearbyPoint)).toBe(true)
      for (const position of zone.rings[0]!) {
        const distance = engine.distance(road, new Point(position), 9036)
        expect(distance).toBeGreaterThan(19.8)
        expect(distance).toBeLessThan(20.2)
      }
    }
    const land = box(0, 40, 10, 50, 4326)
    const grown = engine.geodesicArea(engine.geodesicBuffer(land, 10, 9036)!, 109414)
    const shrunk = engine.geodesicArea(engine.geodesicBuffer(land, -10, 9036)!, 109414)
    const [area, border] = [engine.geodesicArea(land, 109414), engine.geodesicLength(land, 9036)]
    expect((grown - area) / (border * 10)).toBeCloseTo(1, 1)
    expect((area - shrunk) / (border * 10)).toBeCloseTo(1, 1)
  })

  it.each([4326, 32633])('leaves no hole around a small closed line in system %i', (wkid) => {
    const size = wkid === 4326 ? 1e-5 : 1
    for (const corners of [3, 4, 6, 9, 11, 13]) {
      const angles = Array.from(
        { length: corners },
        (_, index) => (index % corners) * ((2 * Math.PI) / corners),
      )
      const path = [...angles, 0].map((angle, index) => {
        const radius = size * (100 + 60 * Math.sin(7 * (index % corners)))
        return [radius * Math.cos(angle), radius * Math.sin(angle)]
      })
      const loop = new Polyline({ paths: [path], spatialReference: { wkid } })
      expect(engine.buffer(loop, 5000, 9001)!.rings).toHaveLength(1)
    }
  })

  it('returns the known values for lengths and areas', () => {
    const [london, newYork] = [new Point(-0.1278, 51.5074), new Point(-74.006, 40.7128)]
    expect(engine.distance(london, newYork, 9036)).toBeCloseTo(5585.2, 0)
    // A degree of the equator, and a degree of longitude at 60° north.
    expect(
      engine.geodesicLength(
        new Polyline({
          paths: [
            [
              [0, 0],
              [1, 0],
            ],
          ],
        }),
      ),
    ).toBeCloseTo(111319.49, 1)
    expect(engine.distance(new Point(-179.5, 60), new Point(179.5, 60))).toBeCloseTo(55799.5, 0)
    const cell = box(0, 0, 1, 1, 4326)
    expect(engine.geodesicArea(cell, 109414)).toBeCloseTo(12308.78, 1)
    expect(engine.geodesicArea(geographicToWebMercator(cell), 109414)).toBeCloseTo(12308.78, 1)
    expect(() => engine.geodesicArea(cell, 9001)).toThrow('no unit')
  })

  it('converts between web Mercator and degrees', () => {
    const corner = geographicToWebMercator(new Point(180, 85.05112878))
    expect(corner.x).toBeCloseTo(20037508.3428, 3)
    expect(corner.y).toBeCloseTo(20037508.34, 1)
    const back = webMercatorToGeographic(
      new Polyline({
        paths: [
          [
            [20037508, 0],
            [20100000, 10],
          ],
        ],
        spatialReference: { wkid: 102100 },
      }),
      true,
    )
    expect(back.paths[0]![1]![0]).toBeCloseTo(180.56, 2)
  })
})
