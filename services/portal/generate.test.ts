import { expect, inject, test } from 'vitest'
import shapefile, { utm14 } from '../formats/shapefile.fixture'

const url = `${inject('services')}/portal/sharing/rest/content/features/generate`
const mercator = { targetSR: { wkid: 102100 } }
/** "Вокзал" and "Театр" in Windows-1251. */
const names = [
  [194, 238, 234, 231, 224, 235],
  [210, 229, 224, 242, 240],
].map((bytes) => Uint8Array.from(bytes))
const points: [number, number][] = [
  [694_000, 4_520_000],
  [695_000, 4_521_000],
]
const stops = { points, names, reference: utm14, codePage: '1251' }

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
type Json = any

async function generate(
  data: Uint8Array | string,
  options: object = mercator,
  filetype = 'shapefile',
  name = 'stops.zip',
): Promise<Json> {
  const form = new FormData()
  form.set('f', 'json')
  form.set('filetype', filetype)
  form.set('publishParameters', JSON.stringify(options))
  form.set('file', new Blob([data]), name)
  return (await fetch(url, { method: 'POST', body: form })).json()
}

test("a shapefile becomes features at the right locations, with names in the file's own encoding", async () => {
  const { featureCollection } = await generate(shapefile(stops))
  const [{ layerDefinition, featureSet }] = featureCollection.layers
  expect(layerDefinition).toMatchObject({
    name: 'stops',
    geometryType: 'corvaneGeometryPoint',
    objectIdField: 'OBJECTID',
    extent: { spatialReference: { wkid: 102100 } },
  })
  expect(featureSet.features.map(({ attributes }: Json) => attributes)).toEqual([
    { OBJECTID: 1, NAME: 'Вокзал' },
    { OBJECTID: 2, NAME: 'Театр' },
  ])
  // The geometry service converts the same location to these coordinates.
  const [{ geometry }] = featureSet.features
  expect(geometry.x).toBeCloseTo(-10_764_900, -4)
  expect(geometry.y).toBeCloseTo(4_985_000, -4)
})

test.each([
  [
    'North_American_1927',
    'SPHEROID["Clarke_1866",6378206.4,294.9786982]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]',
    [-96.7, 40.8],
    [-96.700314, 40.799998],
  ],
  [
    'Korean_Datum_1985',
    'SPHEROID["Bessel_1841",6377397.155,299.1528128]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]',
    [127, 37],
    [126.997903, 37.002862],
  ],
  [
    'NTF_Paris',
    'SPHEROID["Clarke_1880_IGN",6378249.2,293.466021293627]],PRIMEM["Paris",2.33722917],UNIT["Grad",0.015707963267949]',
    [1, 54],
    [3.236546, 48.599938],
  ],
] as const)(
  'coordinates in %s are converted like those with its EPSG code',
  async (name, definition, position, expected) => {
    const reference = `GEOGCS["GCS_${name}",DATUM["D_${name}",${definition}]`
    const file = shapefile({ points: [[...position]], names: [Buffer.from('here')], reference })
    const { featureCollection } = await generate(file, { targetSR: { wkid: 4326 } })
    const [{ geometry }] = featureCollection.layers[0].featureSet.features
    expect(geometry.x).toBeCloseTo(expected[0], 5)
    expect(geometry.y).toBeCloseTo(expected[1], 5)
  },
)

test('a datum that the .prj file only names is looked up in the EPSG registry', async () => {
  const reference =
    'PROJCS["Greek_Grid",GEOGCS["GCS_GGRS_1987",DATUM["D_GGRS_1987",SPHEROID["GRS_1980",6378137.0,298.257222101]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],PARAMETER["False_Easting",500000.0],PARAMETER["False_Northing",0.0],PARAMETER["Central_Meridian",24.0],PARAMETER["Scale_Factor",0.9996],PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]]'
  const file = shapefile({ points: [[500_000, 4_200_000]], names: [Buffer.from('Athens')], reference })
  const { featureCollection } = await generate(file, { targetSR: { wkid: 4326 } })
  const [{ geometry }] = featureCollection.layers[0].featureSet.features
  expect(geometry.x).toBeCloseTo(24.0017023, 6)
  expect(geometry.y).toBeCloseTo(37.9501847, 6)
})

test('shapes are simplified and rounded as requested', async () => {
  const coordinates = Array.from({ length: 400 }, (_, index) => [
    -96.7 + index / 10_000,
    40.8 + Math.sin(index) / 1e6,
  ])
  const line = JSON.stringify({
    type: 'Feature',
    geometry: { type: 'LineString', coordinates },
    properties: {},
  })
  const pathOf = async (options: object) => {
    const { featureCollection } = await generate(line, { ...mercator, ...options }, 'geojson', 'line.json')
    return featureCollection.layers[0].featureSet.features[0].geometry.paths[0]
  }
  expect(await pathOf({})).toHaveLength(400)
  const simple = {
    generalize: true,
    maxAllowableOffset: 5,
    reducePrecision: true,
    numberOfDigitsAfterDecimal: 0,
  }
  const path = await pathOf(simple)
  expect(path).toHaveLength(2)
  expect(path.flat().every(Number.isInteger)).toBe(true)
})

test('a CSV file with coordinates becomes points, and numbers with leading zeros stay text', async () => {
  const csv = 'Name;Lat;Lon;Number;Count\n"Café; north";40.8;-96.7;007;12\nDepot;40.9;-96.8;12;\n'
  const { featureCollection } = await generate(Buffer.from(csv, 'latin1'), {}, 'csv', 'places.csv')
  const [{ featureSet }] = featureCollection.layers
  expect(featureSet.features[0]).toMatchObject({
    attributes: { Name: 'Café; north', Number: '007', Count: 12 },
    geometry: { x: -96.7, y: 40.8 },
  })
  expect(featureSet.features[1].attributes.Count).toBeNull()
})

test('a European CSV file can have a "sep=" line, decimal commas, and points as thousands separators', async () => {
  const csv = 'sep=;\nOrt;Lat;Lon;Einwohner\nDorf;52,517;13,389;1.137\n'
  const { featureCollection } = await generate(csv, {}, 'csv', 'orte.csv')
  expect(featureCollection.layers[0].featureSet.features[0]).toMatchObject({
    attributes: { Ort: 'Dorf', Einwohner: 1137 },
    geometry: { x: 13.389, y: 52.517 },
  })
})

test('CSV records without valid coordinates in degrees are kept without a location', async () => {
  const csv = 'Name;xcoordinate;ycoordinate\nHall;13,389;52,517\nDepot;500;91\nPark;;unknown\n'
  const { featureCollection } = await generate(csv, {}, 'csv', 'places.csv')
  const { features } = featureCollection.layers[0].featureSet
  expect(features.map(({ attributes, geometry }: Json) => [attributes.Name, geometry?.x])).toEqual([
    ['Hall', 13.389],
    ['Depot', undefined],
    ['Park', undefined],
  ])
})

const complete = shapefile(stops)

test.each<[string, Uint8Array | string, RegExp, object?, string?]>([
  [
    'a shapefile without its .dbf file',
    shapefile({ ...stops, without: ['dbf'] }),
    /\.dbf file of .* is missing/,
  ],
  [
    'a shapefile without its .prj file',
    shapefile({ ...stops, without: ['prj'] }),
    /\.prj file of .* is missing/,
  ],
  [
    'a shapefile in an unknown coordinate system',
    shapefile({ ...stops, reference: 'PROJCS["Moon"' }),
    /unknown spatial reference/,
  ],
  ['an incomplete zip file', complete.subarray(0, complete.length / 2), /damaged/],
  [
    'a shapefile with more records than shapes',
    shapefile({ ...stops, points: [points[0]] }),
    /different numbers of records/,
  ],
  ['too many features', complete, /2 features\. The maximum is 1/, { ...mercator, maxRecordCount: 1 }],
  ['a text file', 'Hello', /isn't a zipped shapefile/],
  ['a table without locations', 'PK,Size\nDepot,5', /has no locations/, {}, 'csv'],
  ['a table with coordinates in meters', 'x,y\n694000,4520000', /in degrees/, {}, 'csv'],
  ['an incomplete GeoJSON file', '{"type": "Feature", "geo', /damaged/, {}, 'geojson'],
])('%s: the response says what is wrong', async (_, data, message, options, filetype) => {
  const { error } = await generate(data, options, filetype)
  expect(error.message).toMatch(message)
  expect(error.code).toBeLessThan(500)
})
