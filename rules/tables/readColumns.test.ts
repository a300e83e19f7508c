import { expect, test } from 'vitest'
import readColumns, { type Kind } from './readColumns'

test.each<[string, Kind | undefined, string[], (string | number | null)[]]>([
  ['codes with leading zeros as text', undefined, ['051', '7'], ['051', '7']],
  [
    'codes as numbers if the column is numeric',
    'number',
    ['051', '+7', 'ca 5', 'unter 10', ''],
    [51, 7, null, null, null],
  ],
  [
    'numbers with decimal commas among other text',
    'number',
    ['1.137', '12,5', '-,25', 'ca 5'],
    [1137, 12.5, -0.25, null],
  ],
  [
    'numbers with spaces or apostrophes between the thousands',
    'number',
    ['1 234 567,50', '-2\u202f000', "1'000", '12 34', '100\n200', '2024 123'],
    [1234567.5, -2000, 1000, null, null, null],
  ],
  [
    'dates as text if the column’s kind isn’t specified',
    undefined,
    ['15-6-2023', '31/12/2025'],
    ['15-6-2023', '31/12/2025'],
  ],
  [
    'ambiguous dates in the order of clear ones',
    'date',
    ['1/2/2025', '31/12/2025', ''],
    ['2025-02-01', '2025-12-31', null],
  ],
  [
    'years and ambiguous dates if it’s a date column',
    'date',
    ['1/2/2025', '2009', 'ca 5'],
    ['2025-01-02', '2009', null],
  ],
  ['numbers and dates as text if it’s a text column', 'text', ['12', '2025-01-01'], ['12', '2025-01-01']],
])('reads %s', (_, kind, cells, expected) => {
  const [column] = readColumns([{ kind, values: cells.filter(Boolean) }], ';')
  expect(cells.map((cell) => column!.read(cell))).toEqual(expected)
})

test('an invalid latitude doesn’t keep the columns from being read as numbers', () => {
  const columns = readColumns([{ values: ['52,517', '91'], maxValue: 90 }, { values: ['1.137'] }], ';')
  expect(columns.map(({ kind }) => kind)).toEqual(['number', 'number'])
  expect(columns[1]!.read('1.137')).toBe(1137)
})
