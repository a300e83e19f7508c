import readRows from 'corvane/layers/csv/readRows'
import { latitudeNames, longitudeNames } from 'rules/places/table'
import { officeRows, officeTables } from 'rules/tables/office.fixture'
import { expect, test } from 'vitest'
import CsvTable from './CsvTable'
import locate from './locate'

test.each([
  ['0', '90', true, [10018754.17, 0]],
  ['+0.0', '9e1', true, [10018754.17, 0]],
  ['0,0', '90,0', true, [10018754.17, 0]],
  ['0x0', '0b1011010', true, [10018754.17, 0]],
  ['5', '10018754', false, [10018754, 5]],
  ['', '4', true, 'missing'],
  [' ', '4', true, 'missing'],
  ['12°', '4', true, 'noNumber'],
  ['1 000', '4', false, 'noNumber'],
  ['90', '4', true, 'nowhere'],
  ['Infinity', '4', true, 'nowhere'],
  ['52', '180.1', true, 'nowhere'],
  ['5', '30000000', false, 'nowhere'],
])('latitude %j and longitude %j, in degrees: %j, give %j', (latitude, longitude, isInDegrees, expected) => {
  const result = locate(latitude, longitude, isInDegrees)
  expect(typeof result === 'string' ? result : result.map((value) => Number(value.toFixed(2)))).toEqual(
    expected,
  )
})

test('60,000 columns get unique names quickly', () => {
  const { columns } = new CsvTable(Array(60_000).fill('a'), [], ',', String, ['a 3'])
  expect(columns.slice(0, 3).map(({ name }) => name)).toEqual(['a', 'a 2', 'a 4'])
  expect(new Set(columns.map(({ name }) => name)).size).toBe(60_000)
})

test('numbers such as 007 stay text, and columns get unique names', () => {
  const rows = [
    ['007', '', '1', '1.5', 'x'],
    ['8', 'b', '2', '2'],
  ]
  const table = new CsvTable(
    ['No', 'Name', 'NAME', 'NAME'],
    rows,
    ',',
    (columnNumber) => `Column ${columnNumber}`,
    ['NAME'],
  )
  expect(table.columns.map(({ name, title }) => [name, title])).toEqual([
    ['No', 'No'],
    ['Name', 'Name'],
    ['NAME 2', 'NAME'],
    ['NAME 3', 'NAME'],
    ['Column 5', 'Column 5'],
  ])
  expect(table.attributesOf(0)).toEqual({
    No: '007',
    Name: null,
    'NAME 2': 1,
    'NAME 3': 1.5,
    'Column 5': 'x',
  })
  expect(table.findCoordinateColumns(['Latitude', 'no'], ['NAME'], true)).toEqual([0, 1])
})

test.each([
  [['Länge', 'lat', 'lon'], true, [1, 2]],
  [['x', 'y', 'lat', 'lon'], true, [2, 3]],
  [['x', 'y', 'lat', 'lon'], false, [1, 0]],
  [['Länge', 'Breite', 'X', 'Y'], true, [1, 0]],
])('the columns %j, in degrees: %j, contain the coordinates at %j', (heading, isInDegrees, expected) => {
  const table = new CsvTable(heading, [], ';', String, [])
  expect(table.findCoordinateColumns(latitudeNames, longitudeNames, isInDegrees)).toEqual(expected)
})

test.each([
  [officeTables.english, ','],
  [officeTables.german, ';'],
])('reads files from office software, and keeps their original texts: %j', (text, separator) => {
  const [heading, ...records] = readRows(text, separator)
  const table = new CsvTable(heading!, records, separator, String, [])
  for (const [index, row] of officeRows.entries()) {
    expect(table.attributesOf(index)).toEqual({ ...row, Built: records[index]![3] || null })
    expect(Object.values(table.textsOf(index))).toEqual(records[index])
  }
})

test.each([
  [
    ['12E4', '7'],
    ['12E4', '7'],
  ],
  [
    ['1.1', '1.10'],
    ['1.1', '1.10'],
  ],
  [['123456789012345678'], ['123456789012345678']],
  [
    ['1.5', '-12'],
    [1.5, -12],
  ],
  [
    ['1,200.00', '12.50'],
    [1200, 12.5],
  ],
])(
  'only amounts, and numbers that can be written back unchanged, are read as numbers: %j',
  (cells, expected) => {
    const table = new CsvTable(
      ['No'],
      cells.map((cell) => [cell]),
      ',',
      String,
      [],
    )
    expect(cells.map((_, row) => table.attributesOf(row)['No'])).toEqual(expected)
  },
)
