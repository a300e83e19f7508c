/*
 * Checks the conversion of service geometries and features to GeoJSON and back, mostly as round
 * trips through both converters. Rings are the hard part: service geometries tell outer rings from
 * holes by direction alone, whereas GeoJSON nests them by polygon. The helpers square and hole
 * therefore build the same closed ring in opposite directions.
 */
import { expect, test } from 'vitest'
import { corvaneConverter, geoJsonConverter } from './jsonConverters'

const { toGeoJson } = corvaneConverter()
const { toCorvane } = geoJsonConverter()

/** A square, clockwise. */
const square = (x: number, y: number, size: number) => [
  [x, y],
  [x, y + size],
  [x + size, y + size],
  [x + size, y],
  [x, y],
]
/**
 * Reversing the corners flips the sign of the sum in isClockwise: square(0, 0, 9) gives 162, and
 * hole(0, 0, 9) gives -162.
 */
const hole = (x: number, y: number, size: number) => square(x, y, size).reverse()

test.each([
  [{ x: 0, y: 0, z: 5 }, 'Point', [0, 0]],
  [{ points: [[1, 2, 3]] }, 'MultiPoint', [[1, 2, 3]]],
  [
    {
      paths: [
        [
          [1, 2],
          [3, 4],
        ],
      ],
    },
    'LineString',
    [
      [1, 2],
      [3, 4],
    ],
  ],
  [
    {
      paths: [
        [
          [1, 2],
          [3, 4],
        ],
        [
          [5, 6],
          [7, 8],
        ],
      ],
    },
    'MultiLineString',
    [
      [
        [1, 2],
        [3, 4],
      ],
      [
        [5, 6],
        [7, 8],
      ],
    ],
  ],
  // In GeoJSON, outer rings are counterclockwise, and holes are clockwise.
  [{ rings: [square(0, 0, 9), hole(1, 1, 2)] }, 'Polygon', [hole(0, 0, 9), square(1, 1, 2)]],
])('%j can be converted to GeoJSON and back', (geometry, type, coordinates) => {
  const geoJson = toGeoJson(geometry)!
  expect(geoJson).toEqual({ type, coordinates })
  // A single point loses its z when written, so it can't come back. Multipoints keep a third
  // number, because their positions are passed on unchanged.
  const { z: _, ...rest } = geometry as { z?: number }
  expect(toCorvane(geoJson)).toEqual({ ...rest, spatialReference: { wkid: 4326 } })
})

// A hole without any outer ring has no polygon to join, so nothing is left to write.
test.each([[{ x: 'NaN', y: 1 }], [{ x: null, y: null }], [{ rings: [hole(0, 0, 9)] }], [{ rings: [] }]])(
  "%j isn't a valid geometry",
  (geometry) => expect(toGeoJson(geometry)).toBeNull(),
)

test('a hole belongs to the innermost ring around it, wherever it is in the list', () => {
  // The pond touches the island's outline with its first two corners, (4, 4) and (9, 4); only the
  // third, (9, 9), shows that it lies inside. It also lies within the land, but the island is the
  // inner one.
  const [land, lake, island, pond, other] = [
    square(0, 0, 20),
    hole(2, 2, 16),
    square(4, 4, 10),
    hole(4, 4, 5),
    square(50, 0, 9),
  ]
  // The pond comes before the island that it belongs to, so outer rings have to be collected
  // before holes are assigned. Polygons keep the order of their outer rings: land, other, island.
  const geoJson = toGeoJson({ rings: [pond, land, other, lake, island] })!
  const reversed = (...rings: number[][][]) => rings.map((ring) => ring.toReversed())
  expect(geoJson).toEqual({
    type: 'MultiPolygon',
    coordinates: [reversed(land!, lake!), reversed(other!), reversed(island!, pond!)],
  })
  const { rings } = toCorvane(geoJson) as { rings: number[][][] }
  // Reading flattens the polygons, so each outer ring is followed by its own holes instead of
  // standing where it was at first.
  expect(rings).toEqual([land, lake, other, island, pond])
})

test('outer rings from GeoJSON become clockwise, and holes counterclockwise', () => {
  const polygon = { type: 'Polygon', coordinates: [hole(0, 0, 9), square(1, 1, 2)] }
  // When GeoJSON is read, the position in the polygon decides: the first ring is the outer one,
  // and the others are holes.
  expect(toCorvane(polygon)).toMatchObject({ rings: [square(0, 0, 9), hole(1, 1, 2)] })
})

test('reads only those members of a collection that have the same kind of geometry as the first', () => {
  const point = (x: number) => ({ type: 'Point', coordinates: [x, 1, 8] })
  const line = {
    type: 'LineString',
    coordinates: [
      [0, 0],
      [1, 1],
    ],
  }
  const read = (...geometries: object[]) => toCorvane({ type: 'GeometryCollection', geometries } as never)
  // One remaining point becomes x and y without its third number; two become a list of whole
  // positions.
  expect(read(point(3), line)).toMatchObject({ x: 3, y: 1 })
  expect(read(point(3), line, point(4))).toMatchObject({
    points: [
      [3, 1, 8],
      [4, 1, 8],
    ],
  })
  // An empty point is read as null coordinates, but an unknown type throws an error that names it.
  expect(toCorvane({ type: 'Point', coordinates: [] })).toMatchObject({ x: null, y: null })
  expect(() => toCorvane({ type: 'Circle' })).toThrow('Circle')
})

test('features keep their geometry and attributes, even if they have only one of them', () => {
  const set = {
    features: [{ geometry: { x: 1, y: 2 }, attributes: { name: 'A' } }, null, { attributes: { name: 'B' } }],
  }
  // The null entry is dropped, so three entries become two features.
  const geoJson = toGeoJson(set)!
  expect(geoJson).toEqual({
    type: 'FeatureCollection',
    features: [
      { type: 'Feature', geometry: { type: 'Point', coordinates: [1, 2] }, properties: { name: 'A' } },
      { type: 'Feature', geometry: null, properties: { name: 'B' } },
    ],
  })
  // The null geometry of the second feature is left out when read, not kept as null.
  expect(toCorvane(geoJson)).toEqual({
    features: [
      { geometry: { x: 1, y: 2, spatialReference: { wkid: 4326 } }, attributes: { name: 'A' } },
      { attributes: { name: 'B' } },
    ],
  })
  // No input gives undefined, unlike an invalid geometry, which gives null.
  expect(toGeoJson(undefined)).toBeUndefined()
})
