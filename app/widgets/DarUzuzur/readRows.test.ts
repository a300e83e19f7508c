import { expect, test } from 'vitest'
import CsvTable from './CsvTable'
import decode from './decode'
import locate from './locate'
import readRows, { separatorOf } from './readRows'

const wide = ' '.repeat(6)

test.each([
  ['a,b;c', ','],
  ['lat;lon;name', ';'],
  ['a|b|c,d', '|'],
  [`a${wide}b`, wide],
  ['a\tb', ','],
  ['name', ','],
])('the heading %j is cut by %j', (heading, separator) => {
  expect(separatorOf(heading)).toBe(separator)
})

test.each([
  ['blanks around cells', 'a,b\n 1 ,\t2 ', [['1', '2']]],
  [
    'every kind of line end, and empty lines',
    'a,b\r\n\r\n1,2\r3,4\n\n5,6',
    ['12', '34', '56'].map((row) => [...row]),
  ],
  ['separators in quotes', 'a,b\n"1,2",3', [['1,2', '3']]],
  [
    'line breaks in quotes',
    'a,b\n"1\r\n2",3\n4,5',
    [
      ['1\r\n2', '3'],
      ['4', '5'],
    ],
  ],
  ['doubled quotes', 'a,b\n"say ""hi""","""",""",x"', [['say "hi"', '"', '",x']]],
  [
    'empty cells, also in quotes',
    'a,b,c\n"",,\n,,3',
    [
      ['', '', ''],
      ['', '', '3'],
    ],
  ],
  ['blanks around quotes', 'a,b\n "1" , "2" \n', [['1', '2']]],
  [
    'a quote within a cell',
    'a;b\n5" pipe;1\n6" pipe;2',
    [
      ['5" pipe', '1'],
      ['6" pipe', '2'],
    ],
  ],
  ['six blanks between quotes', `a${wide}b${wide}c\n"1"${wide}${wide}"3"`, [['1', '', '3']]],
  ['rows of any length', 'a,b\n1\n1,2,3', [['1'], ['1', '2', '3']]],
])('%s', (_, text, rows) => {
  expect(readRows(text).slice(1)).toEqual(rows)
})

test('a quote that stays open is named by its row', () => {
  expect(() => readRows('a,b\n1,2\n"3,4\n5,6')).toThrow('row 3')
})

test('old encodings are read as well as new ones', () => {
  const bytes = (...codes: number[]) => new Uint8Array(codes).buffer
  expect(decode(bytes(0xef, 0xbb, 0xbf, 0xc3, 0xa9))).toBe('é')
  expect(decode(bytes(0xe9, 0x80))).toBe('é€')
  expect(decode(bytes(0xff, 0xfe, 0xe9, 0))).toBe('é')
})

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
])('latitude %j and longitude %j, in degrees: %j, are %j', (latitude, longitude, isInDegrees, place) => {
  const found = locate(latitude, longitude, isInDegrees)
  expect(typeof found === 'string' ? found : found.map((value) => Number(value.toFixed(2)))).toEqual(place)
})

test('columns keep their texts, and names of their own', () => {
  const rows = [
    ['007', '', '1', '1.5', 'x'],
    ['8', 'b', '2', '2'],
  ]
  const table = new CsvTable(['No', 'Name', 'NAME', 'NAME'], rows, (place) => `Column ${place}`, ['NAME'])
  expect(table.columns.map(({ name, title }) => [name, title])).toEqual([
    ['No', 'No'],
    ['Name', 'Name'],
    ['NAME 2', 'NAME'],
    ['NAME 3', 'NAME'],
    ['Column 5', 'Column 5'],
  ])
  expect(table.attributesOf(0)).toEqual({ No: '007', 'NAME 2': 1, 'NAME 3': 1.5, 'Column 5': 'x' })
  expect(table.findPlaces(['Latitude', 'no'], ['NAME'])).toEqual([0, 1])
})
