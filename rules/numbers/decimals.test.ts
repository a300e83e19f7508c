import { expect, test } from 'vitest'
import { decimalSigns, numberIn } from './decimals'

test.each<[string, string, string[][], (number | undefined)[]]>([
  ['one column shows the sign for all', ';', [['1.137', '950'], ['12,5']], [1137, 12.5]],
  ['the other way round', ';', [['1,137'], ['12.5']], [1137, 12.5]],
  ['thousands twice', ';', [['1.234.567'], ['1,137']], [1234567, 1.137]],
  ['both signs in one number', '\t', [['1.234,50'], ['2.500']], [1234.5, 2500]],
  ['nothing shows it', ';', [['1.137'], ['7']], [undefined, 7]],
  ['columns that disagree', ';', [['1.137'], ['1,5'], ['2.5']], [undefined, 1.5, 2.5]],
  ['commas between the columns', ',', [['1.137'], ['1,137']], [1.137, undefined]],
  ['no nought before the sign', ';', [['.5', '-.25'], [',5']], [0.5, 0.5]],
  ['house numbers and names', ';', [['007'], ['1.5 m'], ['.'], []], Array(4).fill(undefined)],
])('%s', (_, separator, columns, expected) => {
  const signs = decimalSigns(
    columns.map((values) => ({ values })),
    separator,
  )
  expect(columns.map(([first], index) => signs[index] && numberIn(first!, signs[index]))).toEqual(expected)
})

test('a latitude reveals the decimal sign, even with three decimals', () => {
  const columns = [{ values: ['52,517'], most: 90 }, { values: ['3.645.000'] }, { values: ['1.137'] }]
  expect(decimalSigns(columns, ';')).toEqual([',', ',', ','])
})
