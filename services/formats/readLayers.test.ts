import { unzipSync, zipSync } from 'fflate'
import { expect, test, vi } from 'vitest'
import { officeRows, officeTables } from '../../rules/tables/office.fixture'
import findDates from './findDates'
import readLayers from './readLayers'
import shapefile from './shapefile.fixture'

const read = (name: string, data: Uint8Array | string) => readLayers(name, Buffer.from(data))
const collection = (features: object[]) => JSON.stringify({ type: 'FeatureCollection', features })

function columnOf(
  name: keyof (typeof officeRows)[0],
  kind: string,
  write: (value: unknown) => string = String,
) {
  const cells = officeRows.map((row) => (row[name] === null ? '' : write(row[name])))
  return { name, kind, length: 18, cells }
}

test.each<[string, Uint8Array | string]>([
  ['an English table', officeTables.english],
  ['a German table', officeTables.german],
  ['GeoJSON', collection(officeRows.map((properties) => ({ type: 'Feature', geometry: null, properties })))],
  [
    'a shapefile',
    shapefile({
      points: officeRows.map(({ Latitude, Longitude }) => [Longitude, Latitude]),
      columns: [
        columnOf('Code', 'C'),
        columnOf('Count', 'N'),
        columnOf('Amount', 'N'),
        { ...columnOf('Built', 'D', (day) => String(day).replaceAll('-', '')), length: 8 },
        columnOf('Remark', 'C'),
        columnOf('Latitude', 'N'),
        columnOf('Longitude', 'N'),
      ],
    }),
  ],
])('%s is read with all values and types', (_, data) => {
  const [layer, ...others] = read('table', data)
  expect(others).toEqual([])
  findDates(layer)
  const { fields, features } = layer
  expect(features.map(({ attributes }) => attributes)).toEqual(officeRows)
  expect(fields.map(({ type }) => type.slice(16))).toEqual([
    ...['String', 'Integer', 'Double', 'Date', 'String', 'Double', 'Double'],
  ])
})

test('dates in a table stay text until `findDates` converts them', () => {
  const [{ fields, features }] = read('table', officeTables.german)
  expect(fields[3]).toMatchObject({ name: 'Built', type: 'corvaneFieldTypeString' })
  expect(features[0].attributes.Built).toBe('01.02.2025')
})

const names = ['5 \x80', '\x84A\x94 \x96 B']
const points = names.map((_, index): [number, number] => [index, index])
const encodeWestern = (text: string) => Buffer.from(text, 'latin1')

test.each([
  ['a table', encodeWestern(`NAME\n${names.join('\n')}`)],
  ['GeoJSON', encodeWestern(collection(names.map((NAME) => ({ type: 'Feature', properties: { NAME } }))))],
  ['a shapefile', shapefile({ points, names: names.map(encodeWestern) })],
  [
    'a shapefile with its code page',
    shapefile({ points, names: names.map(encodeWestern), codePage: '1252' }),
  ],
])('%s in a Western encoding keeps its "€", dashes, and quotes', (_, data) => {
  const [{ features }] = read('table', data)
  expect(features.map(({ attributes }) => attributes.NAME)).toEqual(['5 €', '„A” – B'])
})

const cut = (name: string, length = 10) => Buffer.from(name).toString('latin1', 0, length)

test.each([
  [
    'that were cut in the middle of a character',
    [cut('Gebäudehöhe'), cut('Год постройки'), cut('Год проекта'), `${cut('Grundstücksnummer', 8)}_1`],
    ['Gebäudeh', 'Год п', 'Год п_2', 'Grundst_1'],
  ],
  [
    'that end with an accent in a Western encoding',
    ['Communauté', 'Université'],
    ['Communauté', 'Université'],
  ],
])('GeoJSON keeps column names %s', (_, names, expected) => {
  const properties = Object.fromEntries(names.map((name) => [name, 1]))
  const [{ fields }] = read('table', encodeWestern(collection([{ type: 'Feature', properties }])))
  expect(fields.map(({ name }) => name)).toEqual(expected)
})

test.each([
  ['with CRLF only after the heading', 'a;b\r\n1;x\n2;"y\r\nz"\n3;\n', ['x', 'y\r\nz', null]],
  [
    'with CRLF after each record and line breaks in its cells',
    'a;b\r\n1;x\ny\r\n2;"y\r\nz"\r\n',
    ['x\ny', 'y\r\nz'],
  ],
  ['with LF after its last records', 'a;b;c\r\n1;x;\r\n2;"y\r\n";\n3\n4;"z\nz";\n', ['x', 'y', null, 'z\nz']],
  ['with LF only after its last record', 'a;b\r\n1;x\r\n2;"y"\n', ['x', 'y']],
  [
    'merged from several files, with unescaped quotation marks',
    'a;b\r\n0;w\r\n1;ת"ד 1\r\n2;x\n3;ת"ד 2\n',
    ['w', 'ת"ד 1', 'x', 'ת"ד 2'],
  ],
  ['with one column and LF after its last records', 'b\r\nx\r\ny\nz\n', ['x', 'y', 'z']],
  ['with one column and line breaks in its cells', 'b\r\nx\ny\r\nz\r\n', ['x\ny', 'z']],
  ['with brackets around its first title', '[a];b\n1;x\n', ['x']],
  ['that starts like a zip file', 'PK;b\n1;x\n', ['x']],
  ['with CR line endings', 'a;b\r1;x\r2;"y\nz"', ['x', 'y\nz']],
  ['with CR line endings below a heading with CRLF', 'a;b\r\n1;x\r2;y\r', ['x', 'y']],
])('a table %s keeps its records', (_, text, cells) => {
  expect(read('table', text)[0].features.map(({ attributes }) => attributes.b)).toEqual(cells)
})

test.each([
  ['a table', (text: string) => `a;b\n1;"${text}"`],
  ['GeoJSON', (text: string) => collection([{ type: 'Feature', geometry: null, properties: { a: text } }])],
])('%s can have any size if a database table is created from it', (_, write) => {
  const data = Buffer.from(write('['.repeat(10_000_001)))
  expect(() => readLayers('land', data)).toThrow(/more than 10,000,000 values/)
  expect(readLayers('land', data, undefined, true)[0].features).toHaveLength(1)
})

test('shapefiles keep columns whose names were cut in the middle of a character', () => {
  const columns = ['Gebäudehöhe', 'Год постройки', 'Год проекта'].map((name, index) => ({
    ...{ name, kind: 'N', length: 1 },
    cells: [String(index)],
  }))
  const [{ features }] = read('table', shapefile({ points: [[1, 1]], columns, codePage: 'UTF-8' }))
  expect(features[0].attributes).toEqual({ Gebäudeh: 0, 'Год п': 1, 'Год п_2': 2 })
})

test('column names in UTF-8 are recognized next to wide columns, even if no record has such letters', () => {
  const columns = [{ name: 'Länge', kind: 'C', length: 200, cells: ['a'] }]
  const [{ fields }] = read('table', shapefile({ points: [[1, 1]], columns }))
  expect(fields[0].name).toBe('Länge')
})

test('shapefiles of multipoints with heights can contain a single point', () => {
  const parts = unzipSync(shapefile({ points: [[0, 0]], names: [Buffer.from('a')] }))
  const shapes = new DataView(new ArrayBuffer(188))
  for (const [at, value] of Object.entries({ 0: 9994, 24: 94, 100: 1, 104: 40 }))
    shapes.setInt32(Number(at), value)
  for (const [at, value] of Object.entries({ 32: 18, 108: 18, 144: 1 }))
    shapes.setInt32(Number(at), value, true)
  for (const [at, value] of Object.entries({ 148: 3, 156: 4, 180: 5 }))
    shapes.setFloat64(Number(at), value, true)
  const file = zipSync({ ...parts, 'stops/stops.shp': new Uint8Array(shapes.buffer) })
  expect(read('stops.zip', file)[0].features[0].geometry).toMatchObject({
    type: 'Point',
    coordinates: [3, 4],
  })
})

test('shapefiles of 3D shapes are refused', () => {
  const parts = unzipSync(shapefile({ points: [[0, 0]], names: [Buffer.from('a')] }))
  parts['stops/stops.shp']![32] = 31
  expect(() => read('stops.zip', zipSync(parts))).toThrow('MultiPatch')
})

test('shapefiles keep empty values and long numbers, and leave out deleted records', () => {
  const file = shapefile({
    points: [
      [1, 1],
      [2, 2],
      [3, 3],
    ],
    deleted: [1],
    columns: [
      { name: 'DAY', kind: 'D', length: 8, cells: ['20250601', '20250602', '00000000'] },
      { name: 'OPEN', kind: 'L', length: 1, cells: ['T', 'F', '?'] },
      { name: 'PARCEL', kind: 'N', length: 18, cells: ['123456789012345678', '1', '2'] },
      { name: 'SIZE', kind: 'N', length: 8, cells: ['12.5', '1', '********'] },
    ],
  })
  const [{ fields, features }] = read('parcels.zip', file)
  expect(fields[0].type).toBe('corvaneFieldTypeDate')
  expect(features.map(({ attributes }) => Object.values(attributes))).toEqual([
    ['2025-06-01', 'true', '123456789012345678', 12.5],
    [null, null, '2', null],
  ])
  expect(features.map(({ geometry }) => geometry?.coordinates)).toEqual([
    [1, 1],
    [3, 3],
  ])
})

test('GeoJSON keeps feature IDs and long numbers, and an empty shape means no location', () => {
  const point = { type: 'Point', coordinates: [1, 2] }
  const text = collection([
    { type: 'Feature', id: 'way/7', geometry: point, properties: { name: 'a "12345678901234567890",' } },
    { type: 'Feature', id: 8, geometry: { type: 'Polygon', coordinates: [[]] }, properties: { no: 'LONG' } },
  ]).replace('"LONG"', '12345678901234567890')
  const [{ features }] = read('places.geojson', text)
  expect(features).toEqual([
    { geometry: point, attributes: { id: 'way/7', name: 'a "12345678901234567890",', no: null } },
    { geometry: null, attributes: { id: '8', name: null, no: '12345678901234567890' } },
  ])
  const other = collection([{ type: 'Feature', id: 1, geometry: point, properties: { id: 'x' } }])
  expect(read('places.geojson', other)[0].features[0].attributes).toEqual({ id_1: 1, id: 'x' })
})

test('GeoJSON that exceeds the maximum string length is read like any other, whatever lists it has besides its features', async () => {
  const feature = (name: string) => ({ type: 'Feature', geometry: null, properties: { name } })
  const root = {
    links: [{ rel: 'self' }],
    type: 'FeatureCollection',
    features: [feature('a "]}\\'), feature('ß')],
    old: [feature('c')],
  }
  const texts = [0, 1].map((indent) => JSON.stringify(root, null, indent))
  vi.resetModules()
  vi.doMock('node:buffer', async (original) => ({
    ...(await original<typeof import('node:buffer')>()),
    constants: { MAX_STRING_LENGTH: Math.min(...texts.map(({ length }) => length)) - 1 },
  }))
  const { default: readLong } = await import('./readGeoJson')
  for (const text of texts) expect(readLong('places', Buffer.from(text))).toEqual(read('places.json', text))
  const broken = Buffer.from(`${texts[0]}${texts[0]}`)
  expect(() => readLong('places', broken)).toThrow('"places" is damaged')
})
