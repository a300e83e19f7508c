import { expect, test } from 'vitest'
import readRows, { detectSeparator } from './readRows'
import readText from './readText'

const sixSpaces = ' '.repeat(6)
const separators = [',', sixSpaces, ';', '|']

test.each([
  ['lat;lon;name', ';'],
  ['a,b;c', ','],
  ['a|b|c,d', '|'],
  [`a${sixSpaces}b`, sixSpaces],
  ['a\tb', ','],
  ['\r\nname\r\na;b', ','],
])('the header row of %j is separated by %j', (text, separator) => {
  expect(detectSeparator(text, separators)).toBe(separator)
})

test.each([
  ['whitespace around cells', 'a,b\n 1 ,\t2 ', [['1', '2']]],
  [
    'all kinds of line breaks, and empty lines',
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
    'empty cells, with and without quotes',
    'a,b,c\n"",,\n,,3',
    [
      ['', '', ''],
      ['', '', '3'],
    ],
  ],
  ['spaces around quotes', 'a,b\n "1" , "2" \n', [['1', '2']]],
  [
    'a quote within a cell',
    'a;b\n5" pipe;1\n6" pipe;2',
    [
      ['5" pipe', '1'],
      ['6" pipe', '2'],
    ],
  ],
  [
    'six spaces as the separator',
    `a${sixSpaces}b${sixSpaces}c\n"1"${sixSpaces}${sixSpaces}"3"`,
    [['1', '', '3']],
  ],
  ['rows of different lengths', 'a,b\n1\n1,2,3', [['1'], ['1', '2', '3']]],
])('reads %s', (_, text, rows) => {
  expect(readRows(text, detectSeparator(text, separators)).slice(1)).toEqual(rows)
})

test.each([
  'a,b\n1,2\n"3,4\n5,6',
  // The next quotation mark that could close the cell is in another row.
  'a,b\n1,2\n"Big" house,4\n"5",6',
])('the error for an unclosed quotation mark gives its row: %j', (text) => {
  expect(() => readRows(text, ',')).toThrow('row 3')
})

test('files in UTF-8, UTF-16, and old code pages are decoded', () => {
  const bytes = (...codes: number[]) => new Uint8Array(codes).buffer
  expect(readText(bytes(0xef, 0xbb, 0xbf, 0xc3, 0xa9))).toBe('é')
  expect(readText(bytes(0xe9, 0x80))).toBe('é€')
  expect(readText(bytes(0xff, 0xfe, 0xe9, 0))).toBe('é')
  expect(readText(bytes(0xc2, 0xee, 0xea), 'ru')).toBe('Вок')
  expect(readText(bytes(0xb3, 0xf3), 'pl-pl')).toBe('łó')
})

test('removes the line that tells spreadsheets the separator', () => {
  expect(readText(new TextEncoder().encode('sep=;\r\na;b').buffer)).toBe('a;b')
})
