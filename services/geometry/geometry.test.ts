import { describe, expect, inject, test } from 'vitest'

const url = `${inject('services')}/server/rest/services/Utilities/Geometry/GeometryServer`

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
async function post(operation: string, parameters: Record<string, unknown>): Promise<any> {
  const texts = Object.entries(parameters).map(([name, value]): [string, string] => [
    name,
    typeof value === 'object' ? JSON.stringify(value) : String(value),
  ])
  const body = new URLSearchParams([['f', 'json'], ...texts])
  return (await fetch(`${url}/${operation}`, { method: 'POST', body })).json()
}

const square = (x: number, y: number, size = 1) => ({
  rings: [
    [
      [x, y],
      [x, y + size],
      [x + size, y + size],
      [x + size, y],
      [x, y],
    ],
  ],
})
const line = (...path: number[][]) => ({ paths: [path] })
const polygons = (...geometries: object[]) => ({ geometryType: 'corvaneGeometryPolygon', geometries })
const lines = (...geometries: object[]) => ({ geometryType: 'corvaneGeometryPolyline', geometries })
const points = (...coordinates: number[][]) => ({
  geometryType: 'corvaneGeometryPoint',
  geometries: coordinates.map(([x, y]) => ({ x, y })),
})

function areaOf(geometry: { rings: number[][][] }): number {
  const sum = geometry.rings.flatMap((ring) =>
    ring.slice(1).map((point, i) => (ring[i][1] * point[0] - ring[i][0] * point[1]) / 2),
  )
  return sum.reduce((a, b) => a + b, 0)
}

/** A reference system that has no ID. */
const customSystem =
  'PROJCS["Between",GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137.0,298.257223563]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],PARAMETER["False_Easting",0.0],PARAMETER["False_Northing",0.0],PARAMETER["Central_Meridian",15.7],PARAMETER["Scale_Factor",1.0],PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]]'

const beyondPole = customSystem
  .replace('Transverse_Mercator', 'Mollweide')
  .replace('"Latitude_Of_Origin",0.0', '"Latitude_Of_Origin",1e999')

test('many shapes, which are computed in a separate thread, get the same results as a single one', async () => {
  const centers = Array.from({ length: 300 }, (_, index) => [1000 * index, 5_500_000])
  const circles = async (centers: number[][]) => {
    const parameters = {
      inSR: { wkt: customSystem },
      outSR: 4326,
      distances: 500,
      geometries: points(...centers),
    }
    return (await post('buffer', parameters)).geometries
  }
  const [[single], many] = await Promise.all([circles(centers.slice(0, 1)), circles(centers)])
  expect(many).toHaveLength(300)
  // The last digits can differ between versions of the database engine.
  const rounded = ({ rings }: { rings: number[][][] }) => rings[0].flat().map((value) => value.toFixed(9))
  expect(rounded(many[0])).toEqual(rounded(single))
  expect(single.rings[0][0][0]).toBeCloseTo(15.7, 1)
})

describe('project', () => {
  test('points, also with a reference system given as well-known text', async () => {
    const web = await post('project', { inSR: 4326, outSR: 102100, geometries: points([10, 50]) })
    expect(web.geometries[0].x).toBeCloseTo(1113194.9079, 3)
    expect(web.geometries[0].y).toBeCloseTo(6446275.841, 3)
    const wkt =
      'PROJCS["UTM_33N",GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137.0,298.257223563]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],PARAMETER["False_Easting",500000.0],PARAMETER["False_Northing",0.0],PARAMETER["Central_Meridian",15.0],PARAMETER["Scale_Factor",0.9996],PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]]'
    const byText = await post('project', { inSR: 4326, outSR: { wkt }, geometries: points([15, 50]) })
    const byId = await post('project', { inSR: 4326, outSR: 32633, geometries: points([15, 50]) })
    expect(byText.geometries[0].x).toBeCloseTo(500000, 4)
    expect(byText.geometries[0].y).toBeCloseTo(byId.geometries[0].y, 4)
  })

  test('a custom system on an old datum gives the same coordinates as a standard one', async () => {
    const wkt = `PROJCS["Own",GEOGCS["GCS_North_American_1927",DATUM["D_North_American_1927",SPHEROID["Clarke_1866",6378206.4,294.9786982]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],PARAMETER["False_Easting",501234.0],PARAMETER["False_Northing",0.0],PARAMETER["Central_Meridian",-99.0],PARAMETER["Scale_Factor",0.9996],PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]]`
    const custom = await post('project', {
      inSR: { wkt },
      outSR: 4326,
      geometries: points([695_234, 4_518_000]),
    })
    const standard = await post('project', {
      inSR: 26714,
      outSR: 4326,
      geometries: points([694_000, 4_518_000]),
    })
    expect(custom.geometries[0].x).toBeCloseTo(standard.geometries[0].x, 7)
    expect(custom.geometries[0].y).toBeCloseTo(standard.geometries[0].y, 7)
  })

  test('an extent stays an extent, even for the whole world', async () => {
    const geometries = {
      geometryType: 'corvaneGeometryEnvelope',
      geometries: [{ xmin: -180, ymin: -90, xmax: 180, ymax: 90 }],
    }
    const {
      geometries: [world],
    } = await post('project', { inSR: 4326, outSR: 3857, geometries })
    expect(world.xmin).toBeCloseTo(-20037508.34, 1)
    expect(world.ymax).toBeCloseTo(20037508.34, 1)
  })

  test('a transformation is applied in both directions', async () => {
    const request = { inSR: 4277, outSR: 4326, geometries: points([-2, 52]) }
    const untransformed = await post('project', request)
    const forward = await post('project', { ...request, transformation: 1314, transformForward: true })
    expect(forward.geometries[0].x).toBeCloseTo(-2.00141043, 7)
    expect(forward.geometries[0].y).toBeCloseTo(52.00042486, 7)
    const france = await post('project', {
      ...request,
      transformation: { wkid: 1195 },
      transformForward: true,
    })
    expect(france.geometries[0].x).not.toBeCloseTo(forward.geometries[0].x, 7)
    const back = await post('project', {
      inSR: 4326,
      outSR: 4277,
      geometries: points([forward.geometries[0].x, forward.geometries[0].y]),
      transformation: 1314,
      transformForward: false,
    })
    expect(back.geometries[0].x).toBeCloseTo(-2, 7)
    expect(untransformed.geometries).toHaveLength(1)
    // Between systems with heights, and from one that measures longitudes from Paris, in gradians.
    const island = { inSR: 4687, outSR: 4326, geometries: points([-149.5, -17.6]), transformation: 15766 }
    expect((await post('project', island)).geometries[0].x).toBeCloseTo(-149.5, 4)
    const paris = { inSR: 4807, outSR: 4171, geometries: points([0, 54]), transformation: 108102 }
    expect((await post('project', paris)).geometries[0].x).toBeCloseTo(2.3365, 3)
    expect((await post('project', { ...request, transformation: 99999999 })).error.code).toBe(400)
  })
})

describe('measures', () => {
  test('lengths and areas, on the ellipsoid and in the plane', async () => {
    const equator = lines(line([0, 0], [1, 0])).geometries
    const geodesic = await post('lengths', { polylines: equator, sr: 4326, lengthUnit: 9036, geodesic: true })
    expect(geodesic.lengths[0]).toBeCloseTo(111.31949, 4)
    const miles = await post('lengths', {
      polylines: equator,
      sr: 4326,
      lengthUnit: 9093,
      calculationType: 'geodesic',
    })
    expect(miles.lengths[0]).toBeCloseTo(69.17072, 4)
    const planar = await post('lengths', {
      polylines: [line([0, 0], [3000, 4000])],
      sr: 32633,
      lengthUnit: 9036,
    })
    expect(planar.lengths).toEqual([5])
    const degree = await post('areasAndLengths', {
      polygons: [square(0, 0)],
      sr: 4326,
      lengthUnit: 9036,
      areaUnit: { areaUnit: 'corvaneSquareKilometers' },
      calculationType: 'geodesic',
    })
    expect(degree.areas[0]).toBeCloseTo(12308.778, 2)
    expect(degree.lengths[0]).toBeCloseTo(443.77, 1)
    const corners = [-150, -90, -30, 30, 90, 150, -150].map((x) => [x, 80])
    const polar = await post('areasAndLengths', {
      polygons: [square(0, 0), { rings: [corners] }],
      sr: 4326,
      lengthUnit: 9036,
      areaUnit: { areaUnit: 'corvaneSquareKilometers' },
    })
    expect(polar.areas[0]).toBeCloseTo(12308.778, 2)
    expect(polar.areas[1]).toBeCloseTo(3244639.358, 2)
    const acres = await post('areasAndLengths', {
      polygons: [square(0, 0, 1000)],
      sr: 32633,
      areaUnit: 109402,
    })
    expect(acres.areas[0]).toBeCloseTo(247.105, 2)
  })

  test('the distance between two points', async () => {
    const point = (x: number, y: number) => ({ geometryType: 'corvaneGeometryPoint', geometry: { x, y } })
    const result = await post('distance', {
      geometry1: point(-0.1278, 51.5074),
      geometry2: point(2.3522, 48.8566),
      sr: { wkid: 4326 },
      distanceUnit: 9001,
    })
    expect(result.distance / 1000).toBeCloseTo(343.9, 0)
  })
})

describe('buffer', () => {
  test('measures distances on the ground, even in Web Mercator', async () => {
    const result = await post('buffer', {
      geometries: points([0, 8399737.89]),
      inSR: 102100,
      bufferSR: 102100,
      outSR: 102100,
      distances: '1,2',
      unit: 9036,
      unionResults: false,
      geodesic: false,
    })
    const [small, large] = result.geometries.map((geometry: { rings: number[][][] }) => {
      const x = geometry.rings[0].map((point) => point[0])
      return Math.max(...x) - Math.min(...x)
    })
    // At 60 degrees latitude, Web Mercator shows the ground twice as large.
    expect(small / 4000).toBeCloseTo(1, 1)
    expect(large / small).toBeCloseTo(2, 3)
  })

  test('unites buffers, and splits them at the date line', async () => {
    const result = await post('buffer', {
      geometries: points([179.9, 0], [179.8, 0]),
      inSR: 4326,
      distances: 100,
      unit: 9036,
      unionResults: true,
      geodesic: true,
    })
    expect(result.geometries).toHaveLength(1)
    const x = result.geometries[0].rings.flat().map((point: number[]) => point[0])
    expect(Math.min(...x)).toBeCloseTo(-180, 9)
    expect(Math.max(...x)).toBeCloseTo(180, 9)
    expect(result.geometries[0].rings).toHaveLength(2)
  })
})

test('a buffer on the ground surrounds every point of a multipoint, even the westernmost one', async () => {
  const coordinates = [-43.2075, -79.4163, -58.4417, -70.6483].map((x, index) => [x, 10 * index])
  const geometries = { geometryType: 'corvaneGeometryMultipoint', geometries: [{ points: coordinates }] }
  const result = await post('buffer', { geometries, inSR: 4326, distances: 10, unit: 9036, geodesic: true })
  expect(result.geometries[0].rings).toHaveLength(coordinates.length)
})

describe.each([
  [
    'in the directions that GeoJSON uses',
    (ring: number[][]) => ring.toReversed(),
    (ring: number[][]) => ring,
  ],
  ['all clockwise', (ring: number[][]) => ring, (ring: number[][]) => ring],
  ['all counterclockwise', (ring: number[][]) => ring.toReversed(), (ring: number[][]) => ring.toReversed()],
])('holes, and islands in them, are preserved with rings %s', (_, outline, hole) => {
  const [[land], [lake], [island]] = [square(0, 0, 10), square(2, 2, 6), square(4, 4, 2)].map(
    ({ rings }) => rings,
  )
  const holed = { rings: [outline(island), hole(lake), outline(land)] }
  const parameters = { sr: 32633, geometries: polygons(holed) }
  const surrounding = { geometryType: 'corvaneGeometryPolygon', geometry: square(0, 0, 20) }
  const sizes: [operation: string, parameters: object, size: number][] = [
    ['simplify', parameters, 68],
    ['union', { ...parameters, geometries: polygons(holed, square(10, 0)) }, 69],
    ['intersect', { ...parameters, geometry: surrounding }, 68],
    ['cut', { sr: 32633, target: polygons(holed), cutter: line([1, -1], [1, 11]) }, 68],
    ['buffer', { inSR: 32633, distances: 0, geometries: polygons(holed) }, 68],
  ]
  test.each(sizes)('%s', async (operation, parameters, size) => {
    const { geometry, geometries = [geometry] } = await post(operation, { ...parameters })
    expect(areaOf({ rings: geometries.flatMap(({ rings }: typeof holed) => rings) })).toBeCloseTo(size, 6)
  })

  test('areasAndLengths', async () => {
    expect(await post('areasAndLengths', { polygons: [holed], sr: 32633 })).toEqual({
      areas: [68],
      lengths: [72],
    })
  })
})

describe('shapes', () => {
  test('union, intersect, difference, hull', async () => {
    const pair = polygons(square(0, 0, 2), square(1, 1, 2))
    const { geometryType, geometry } = await post('union', { geometries: pair, sr: 3857 })
    expect([geometryType, areaOf(geometry)]).toEqual(['corvaneGeometryPolygon', 7])
    const other = { geometryType: 'corvaneGeometryPolygon', geometry: square(1, 1, 2) }
    const common = await post('intersect', {
      geometries: polygons(square(0, 0, 2), square(9, 9)),
      geometry: other,
      sr: 3857,
    })
    expect(common.geometries.map(areaOf)).toEqual([1, 0])
    const rest = await post('difference', {
      geometries: polygons(square(0, 0, 2)),
      geometry: other,
      sr: 3857,
    })
    expect(rest.geometries.map(areaOf)).toEqual([3])
    const hull = await post('convexHull', { geometries: points([0, 0], [4, 0], [0, 4], [1, 1]), sr: 3857 })
    expect(areaOf(hull.geometry)).toBe(8)
  })

  test('simplify repairs an outline that crosses itself', async () => {
    const bow = {
      rings: [
        [
          [0, 0],
          [2, 2],
          [2, 0],
          [0, 2],
          [0, 0],
        ],
      ],
    }
    const result = await post('simplify', { geometries: polygons(bow), sr: 4326 })
    expect(areaOf(result.geometries[0])).toBe(2)
    expect(result.geometries[0].rings).toHaveLength(2)
  })

  test('cut reports which input each piece comes from, and keeps holes', async () => {
    const ring = { rings: [...square(0, 0, 4).rings, square(1, 1, 0.5).rings[0].toReversed()] }
    const target = polygons(square(10, 10), ring, square(2, 0))
    const result = await post('cut', { target, cutter: line([2.5, -1], [2.5, 5]), sr: 3857 })
    expect(result.cutIndexes).toEqual([1, 1, 2, 2])
    expect(result.geometries.map(areaOf)).toEqual([9.75, 6, 0.5, 0.5])
    const cutLine = await post('cut', {
      target: lines(line([0, 0], [4, 0])),
      cutter: line([1, -1], [1, 1]),
      sr: 3857,
    })
    expect(cutLine.geometries.map((piece: { paths: number[][][] }) => piece.paths)).toEqual([
      [
        [
          [1, 0],
          [4, 0],
        ],
      ],
      [
        [
          [0, 0],
          [1, 0],
        ],
      ],
    ])
  })

  test('cut divides a line at both ends of the stretch that it shares with the cutter', async () => {
    const target = lines(line([0, 0], [10, 0]), line([0, 3], [10, 3]))
    const result = await post('cut', { target, cutter: line([3, 0], [6, 0], [6, 5]), sr: 3857 })
    const spans = result.geometries.map(({ paths }: { paths: number[][][] }) => paths[0].map(([x]) => x))
    expect(result.cutIndexes).toEqual([0, 0, 0, 1, 1])
    expect(spans.map(String).toSorted()).toEqual(['0,3', '0,6', '3,6', '6,10', '6,10'])
  })

  test('reshape returns a line without paths if nothing changes', async () => {
    const outline = { geometryType: 'corvaneGeometryPolygon', geometry: square(0, 0, 4) }
    const path = { geometryType: 'corvaneGeometryPolyline', geometry: line([0, 0], [10, 0]) }
    for (const target of [outline, path])
      for (const reshaper of [line([50, -1], [50, 5]), line([2, -1], [2, 1])]) {
        const { geometryType, geometry } = await post('reshape', { target, reshaper, sr: 3857 })
        expect([geometryType, geometry.paths]).toEqual(['corvaneGeometryPolyline', []])
      }
  })

  test('reshape cuts off part of a polygon or extends it, and reroutes a line', async () => {
    const target = { geometryType: 'corvaneGeometryPolygon', geometry: square(0, 0, 4) }
    const inward = await post('reshape', { target, reshaper: line([3, -1], [3, 5]), sr: 3857 })
    expect(areaOf(inward.geometry)).toBe(12)
    const outward = await post('reshape', {
      target,
      reshaper: line([3, 1], [6, 1], [6, 3], [3, 3]),
      sr: 3857,
    })
    expect(areaOf(outward.geometry)).toBe(20)
    const path = { geometryType: 'corvaneGeometryPolyline', geometry: line([0, 0], [10, 0]) }
    const detour = await post('reshape', {
      target: path,
      reshaper: line([6, -1], [6, 2], [3, 2], [3, -1]),
      sr: 3857,
    })
    expect(detour.geometry.paths).toEqual([
      [
        [0, 0],
        [3, 0],
        [3, 2],
        [6, 2],
        [6, 0],
        [10, 0],
      ],
    ])
  })

  test('reshape changes every part that the line crosses, but no other parts or holes', async () => {
    const hole = (x: number, y: number) => square(x, y).rings[0].toReversed()
    const parts = [square(0, 0, 4), square(10, 0, 4), square(20, 5, 4)].flatMap(({ rings }) => rings)
    const geometry = { rings: [...parts, hole(1, 2), hole(11, 2)] }
    const reshapedAreas = async (...path: number[][]) => {
      const target = { geometryType: 'corvaneGeometryPolygon', geometry }
      const { geometry: reshaped } = await post('reshape', { target, reshaper: line(...path), sr: 3857 })
      return reshaped.rings
        .map((ring: number[][]) => areaOf({ rings: [ring] }))
        .toSorted((a: number, b: number) => a - b)
    }
    expect(await reshapedAreas([-1, 1], [30, 1])).toEqual([-1, -1, 12, 12, 16])
    expect(await reshapedAreas([3, 1], [6, 1], [6, 3], [3, 3])).toEqual([-1, -1, 16, 16, 20])
    // The line crosses only a hole, and makes it smaller.
    expect(await reshapedAreas([0.5, 2.25], [3, 2.25])).toEqual([-1, -0.75, 16, 16, 16])
  })

  test('reshape reroutes both directions of a line that goes there and back, and the shorter side of a closed line', async () => {
    const reshapedPath = async (target: object, ...path: number[][]) => {
      const polyline = { geometryType: 'corvaneGeometryPolyline', geometry: target }
      const { geometry } = await post('reshape', { target: polyline, reshaper: line(...path), sr: 3857 })
      return geometry.paths[0]
        .map((point: number[]) => point.map((value) => +value.toFixed(9)).join(' '))
        .join()
    }
    const detour = [
      [3, -1],
      [3, 2],
      [6, 2],
      [6, -1],
    ]
    expect(await reshapedPath(line([0, 0], [9, 0], [0, 0]), ...detour)).toBe(
      '0 0,3 0,3 2,6 2,6 0,9 0,6 0,6 2,3 2,3 0,0 0',
    )
    const closed = line([0, 0], [9, 0], [9, 5], [0, 5], [0, 0])
    expect(await reshapedPath(closed, [-1, 3], [2, 3], [2, -1])).toBe('2 0,9 0,9 5,0 5,0 3,2 3,2 0')
  })

  test('reshape changes only the rerouted stretch of a line that comes back', async () => {
    const block = [
      [500, 0],
      [500, 100],
      [600, 100],
      [600, 0],
      [500, 0],
    ]
    const lengthOf = ({ paths }: { paths: number[][][] }) =>
      paths.flatMap((path) => path.slice(1).map(([x, y], i) => Math.hypot(x - path[i][0], y - path[i][1])))
    const detours: [target: object, reshaper: object, length: number][] = [
      // Out along a street, around a block, and back.
      [line([0, 0], ...block, [0, 0]), line([400, 0], [400, 150], [550, 150], [550, 100]), 1500],
      // There and back, with a detour to the turning point.
      [line([0, 0], [1000, 0], [0, 0]), line([600, 0], [600, 100], [1000, 100], [1000, 0]), 2200],
      // Around a block, and on from the same intersection.
      [line([0, 0], ...block, [500, -100]), line([500, 0], [550, 50], [600, 50]), 871],
      // Back along a parallel road.
      [
        line([0, 0], [1000, 0], [1000, 10], [0, 10]),
        line([300, -5], [300, 100], [600, 100], [600, -5]),
        2210,
      ],
    ]
    for (const [geometry, reshaper, length] of detours) {
      const target = { geometryType: 'corvaneGeometryPolyline', geometry }
      const result = await post('reshape', { target, reshaper, sr: 3857 })
      expect(lengthOf(result.geometry).reduce((sum, side) => sum + side)).toBeCloseTo(length, -1)
    }
  })

  test('cut divides a line only at the cutter, even if the line is closed or doubles back', async () => {
    const backAndForth = line([0, 0], [10, 0], [10, 3], [10, 0], [0, 0])
    const closed = line([0, 5], [4, 5], [4, 9], [0, 9], [0, 5])
    const pieces = async (target: object, ...cutter: number[][]) => {
      const { geometries } = await post('cut', { target: lines(target), cutter: line(...cutter), sr: 3857 })
      return geometries.map(({ paths }: { paths: number[][][] }) =>
        paths.map((path) => path.map(([x]) => +x.toFixed(9)).join()),
      )
    }
    expect(await pieces(backAndForth, [4, -1], [4, 1])).toEqual([['4,10,10,10,4'], ['4,0,4']])
    expect(await pieces(closed, [3, 4], [3, 10])).toEqual([['3,0,0,3'], ['3,4,4,3']])
    expect(await pieces(closed, [3, 4], [3, 6])).toEqual([])
  })

  test('union joins areas that were drawn next to each other, and keeps all other corners', async () => {
    const [left, right] = [square(0, 0, 10), square(10.003, 2, 5)]
    right.rings[0][1] = [9.998, 7]
    const { geometry } = await post('union', { geometries: polygons(left, right), sr: 3857 })
    expect(geometry.rings).toHaveLength(1)
    expect(areaOf(geometry)).toBeCloseTo(125, 0)
    const corners = [...left.rings[0], ...right.rings[0].slice(2, 4)].map(String)
    expect(geometry.rings[0].map(String)).toEqual(expect.arrayContaining(corners))
  })

  test('union closes the gap next to two areas that share a corner there', async () => {
    const [lower, upper] = [square(0, 0, 5), square(0, 5, 5)]
    const { geometry } = await post('union', {
      geometries: polygons(lower, upper, square(5.003, 0, 10)),
      sr: 3857,
    })
    expect(geometry.rings).toHaveLength(1)
    expect(areaOf(geometry)).toBeCloseTo(150, 0)
  })

  test('simplify leaves no hole where parts of a polygon overlap', async () => {
    const overlapping = { rings: [...square(0, 0, 4).rings, ...square(3, 3, 4).rings] }
    const result = await post('simplify', { geometries: polygons(overlapping), sr: 3857 })
    expect(areaOf(result.geometries[0])).toBe(31)
  })

  test('autoComplete fills all free space within the drawn outline', async () => {
    const neighbors = [
      {
        rings: [
          [
            [0, 0],
            [0, 9],
            [3, 9],
            [3, 0],
            [0, 0],
          ],
        ],
      },
      {
        rings: [
          [
            [6, 0],
            [6, 9],
            [9, 9],
            [9, 0],
            [6, 0],
          ],
        ],
      },
      {
        rings: [
          [
            [3, 6],
            [3, 9],
            [6, 9],
            [6, 6],
            [3, 6],
          ],
        ],
      },
      {
        rings: [
          [
            [3.004, 0],
            [3, 3],
            [6, 3],
            [6, 0],
            [3.004, 0],
          ],
        ],
      },
    ]
    const completedAreas = async (outline: { rings: number[][][] }) => {
      const polylines = [{ paths: outline.rings }]
      return (await post('autoComplete', { polygons: neighbors, polylines, sr: 3857 })).geometries.map(areaOf)
    }
    expect(await completedAreas(square(2, 1, 6))).toEqual([9])
    expect(await completedAreas(square(2, -1, 5))).toEqual([expect.closeTo(5, 1), 3])
  })

  test('autoComplete fills the gap between a line and its neighbors', async () => {
    const result = await post('autoComplete', {
      polygons: [square(0, 0, 2), square(2, 2, 2)],
      polylines: [line([1, 1], [1, 4], [3, 4], [3, 3])],
      sr: 3857,
    })
    expect(result.geometries.map(areaOf)).toEqual([2])
  })

  test('offset, generalize, densify, trimExtend, labelPoints', async () => {
    const right = await post('offset', {
      geometries: lines(line([0, 0], [4, 0])),
      offsetDistance: 1,
      sr: 3857,
    })
    expect(right.geometries[0].paths[0]).toEqual([
      [0, -1],
      [4, -1],
    ])
    const plain = await post('generalize', {
      geometries: lines(line([0, 0], [1, 0.01], [2, 0])),
      maxDeviation: 0.1,
      sr: 3857,
    })
    expect(plain.geometries[0].paths[0]).toEqual([
      [0, 0],
      [2, 0],
    ])
    const dense = await post('densify', {
      geometries: lines(line([0, 0], [2, 0])),
      maxSegmentLength: 1,
      sr: 3857,
    })
    expect(dense.geometries[0].paths[0]).toEqual([
      [0, 0],
      [1, 0],
      [2, 0],
    ])
    const trimmed = await post('trimExtend', {
      polylines: [line([0, 0], [4, 0]), line([0, 1], [1, 1]), line([0, 99], [1, 99])],
      trimExtendTo: line([2, -5], [2, 5]),
      sr: 3857,
    })
    expect(trimmed.geometries.map((geometry: { paths: unknown }) => geometry.paths)).toEqual([
      [
        [
          [0, 0],
          [2, 0],
        ],
      ],
      [
        [
          [0, 1],
          [1, 1],
          [2, 1],
        ],
      ],
      [],
    ])
    const { labelPoints } = await post('labelPoints', { polygons: [square(0, 0, 2)], sr: 3857 })
    expect(labelPoints[0].x).toBeCloseTo(1, 2)
  })
})

test.each([
  [
    'Intersection',
    [
      [0, 0],
      [2, 0],
    ],
  ],
  ['Within', [[0, 0]]],
  ['Disjoint', [[1, 0]]],
  ['LineTouch', [[2, 0]]],
  ['Overlap', []],
])('relation %s', async (name, expected) => {
  const { relations } = await post('relation', {
    geometries1: polygons(square(1, 1), square(20, 20), square(4, 1)),
    geometries2: polygons(square(0, 0, 4)),
    sr: 3857,
    relation: `corvaneGeometryRelation${name}`,
  })
  expect(relations.map((pair: object) => Object.values(pair))).toEqual(expected)
})

test.each([
  ['MGRS', '18S UJ 23478 06483'],
  ['USNG', '18S UJ 23478 06483'],
  ['UTM', '18S 323478 4306483'],
  ['GARS', '206LT26'],
  ['GeoRef', 'GJNJ5788253370'],
  ['DD', '38.889500N 77.035300W'],
  ['DMS', '38 53 22.20N 77 02 07.08W'],
  ['DDM', '38 53.3700N 77 02.1180W'],
])('coordinates are written as %s and read back', async (conversionType, expected) => {
  const { strings } = await post('toGeoCoordinateString', {
    coordinates: [[-77.0353, 38.8895]],
    sr: 4326,
    conversionType,
  })
  expect(strings).toEqual([expected])
  const { coordinates } = await post('fromGeoCoordinateString', { strings, sr: 4326, conversionType })
  const precision = conversionType === 'GARS' ? 0 : 3
  expect(coordinates[0][0]).toBeCloseTo(-77.0353, precision)
  expect(coordinates[0][1]).toBeCloseTo(38.8895, precision)
})

test('invalid parameters cause an error', async () => {
  const results = await Promise.all([
    post('project', { inSR: 4326, outSR: 3857, geometries: '{nonsense' }),
    post('project', { inSR: 4326, outSR: 'x', geometries: points([0, 0]) }),
    post('project', { inSR: 4326, outSR: { wkt: 'PROJCS["broken"' }, geometries: points([0, 0]) }),
    post('project', { inSR: 4326, outSR: { wkt: beyondPole }, geometries: points([0, 0]) }),
    post('project', { inSR: 4326, outSR: 1, geometries: points([0, 0]) }),
    post('project', { inSR: 4326, outSR: 104903, geometries: points([0, 0]) }),
    post('project', { inSR: 4326, outSR: 3752, geometries: points([0, 0]) }),
    post('buffer', { geometries: points([0, 0]), inSR: 4326, distances: 'far' }),
    post('relation', {
      geometries1: points([0, 0]),
      geometries2: points([0, 0]),
      sr: 4326,
      relation: 'constructor',
    }),
    post('lengths', { polylines: [line([0, 0], [1, 0])], sr: 4326, lengthUnit: 1 }),
  ])
  expect(results.map((result) => result.error?.code)).toEqual(results.map(() => 400))
})
