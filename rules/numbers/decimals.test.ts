import { expect, test } from 'vitest'
import { findDecimalSeparators, numberIn } from './decimals'

test.each<[string, string, string[][], (number | undefined)[]]>([
  ['one column reveals the decimal comma for all', ';', [['1.137', '950'], ['12,5']], [1137, 12.5]],
  ['one column reveals the decimal point for all', ';', [['1,137'], ['12.5']], [1137, 12.5]],
  [
    'repeated thousands separators reveal the decimal sign',
    ';',
    [['1.234.567'], ['1,137']],
    [1234567, 1.137],
  ],
  ['a number with both signs reveals the decimal sign', '\t', [['1.234,50'], ['2.500']], [1234.5, 2500]],
  ['an ambiguous column isn’t numeric', ';', [['1.137'], ['7']], [undefined, 7]],
  [
    'an ambiguous column isn’t numeric if other columns disagree',
    ';',
    [['1.137'], ['1,5'], ['2.5']],
    [undefined, 1.5, 2.5],
  ],
  [
    'if commas separate the columns, a point is the decimal sign',
    ',',
    [['1.137'], ['1,137']],
    [1.137, undefined],
  ],
  ['numbers can start with the decimal sign', ';', [['.5', '-.25'], [',5']], [0.5, 0.5]],
  ['house numbers and text aren’t numeric', ';', [['007'], ['1.5 m'], ['.'], []], Array(4).fill(undefined)],
])('%s', (_, separator, columns, expected) => {
  const signs = findDecimalSeparators(
    columns.map((values) => ({ values })),
    separator,
  )
  expect(columns.map(([first], index) => signs[index] && numberIn(first!, signs[index]))).toEqual(expected)
})

test('a latitude reveals the decimal sign, even with three decimals', () => {
  const columns = [{ values: ['52,517'], maxValue: 90 }, { values: ['3.645.000'] }, { values: ['1.137'] }]
  expect(findDecimalSeparators(columns, ';')).toEqual([',', ',', ','])
})
