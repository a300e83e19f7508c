import { afterEach, expect, test } from 'vitest'
import { locale } from './i18n'
import { isAmbiguous, readNumber, readNumbers, writeNumber } from './numbers'

afterEach(() => {
  locale.current = 'en'
})

/** The expected number for each of these languages. An asterisk marks numbers that can be read in two ways. */
const languages = ['de', 'fr', 'ar', 'ar-eg', 'en', 'de-ch', 'hi']
test.for([
  ['1,5', '1.5 1.5 1.5 1.5 1.5 1.5 1.5'],
  ['1.5', '1.5 1.5 1.5 1.5 1.5 1.5 1.5'],
  ['2,1', '2.1 2.1 2.1 2.1 2.1 2.1 2.1'],
  ['1.000', '1000* 1000* 1* 1* 1* 1* 1*'],
  ['1,000', '1* 1* 1000* 1000* 1000* 1000* 1000*'],
  ['0,500', '0.5 0.5 0.5 0.5 0.5 0.5 0.5'],
  ['1.234,5', '1234.5 1234.5 1234.5 1234.5 1234.5 1234.5 1234.5'],
  ['1,234.5', '1234.5 1234.5 1234.5 1234.5 1234.5 1234.5 1234.5'],
  ['1 234,5', '1234.5 1234.5 1234.5 1234.5 1234.5 1234.5 1234.5'],
  ['1\u202f234,5', '1234.5 1234.5 1234.5 1234.5 1234.5 1234.5 1234.5'],
  ['1’234.5', '1234.5 1234.5 1234.5 1234.5 1234.5 1234.5 1234.5'],
  ['12,34,567', '1234567 1234567 1234567 1234567 1234567 1234567 1234567'],
  ['١٬٢٣٤٫٥', '1234.5 1234.5 1234.5 1234.5 1234.5 1234.5 1234.5'],
  ['\u200e−۱٫۵', '-1.5 -1.5 -1.5 -1.5 -1.5 -1.5 -1.5'],
  ['१२', '12 12 12 12 12 12 12'],
  [' -3 ', '-3 -3 -3 -3 -3 -3 -3'],
  ['\u3000－１２．５\u00a0', '-12.5 -12.5 -12.5 -12.5 -12.5 -12.5 -12.5'],
  ['１，２３４．５', '1234.5 1234.5 1234.5 1234.5 1234.5 1234.5 1234.5'],
  ['1.25e+5', '125000 125000 125000 125000 125000 125000 125000'],
  ...['', ' ', '-', '.', 'x', '5 m', '1 5', '1.5.5', '1.234.5', '--1', 'Infinity', '0x10'].map(
    (text) => [text, 'NaN NaN NaN NaN NaN NaN NaN'] as const,
  ),
] as const)('"%s" is read in the notation of each language, or rejected', ([text, expected]) => {
  const read = languages.map((language) => {
    locale.current = language
    return `${readNumber(text)}${isAmbiguous(text) ? '*' : ''}`
  })
  expect(read.join(' ')).toBe(expected)
})

test.for(['de', 'fr', 'ar', 'ar-eg', 'fa', 'he', 'en', 'de-ch', 'hi', 'sv', 'pl'])(
  'numbers written in %s can be read again',
  (language) => {
    locale.current = language
    for (const value of [0, -1.5, 1.234, -1234567.891, 1e-7, 12345678901234])
      expect(readNumber(writeNumber(value))).toBe(value)
    expect(readNumber(writeNumber(-1234567.5, { useGrouping: true }))).toBe(-1234567.5)
  },
)

test('a number that is rounded to zero has no minus sign', () => {
  expect(writeNumber(-0.4, { maximumFractionDigits: 0 })).toBe('0')
})

test.for([
  ['en', '1 2.5; 10', [1, 2.5, 10]],
  ['en', '1, 2, 5', [1, 2, 5]],
  ['en', '1,2,5', [1, 2, 5]],
  ['en', '1,500 12,000.5', [1500, 12000.5]],
  ['en', ' ', []],
  ['en', 'far 1e3 --1 .5', [Number.NaN, 1000, Number.NaN, 0.5]],
  ['de', '1,5 1.500 2', [1.5, 1500, 2]],
  ['en', '1,2,500', [1, 2, 500]],
  ['en', '100 200 300', [100, 200, 300]],
  ['fr', '0,5; 12\u202f000', [0.5, 12000]],
  ['fr', '1 000 2 500,5; 100 000', [1000, 2500.5, 100000]],
  ['fr', '100 200 300', [100, 200, 300]],
  ['ar-eg', '١٫٥ ٢٠', [1.5, 20]],
  ['ja', '１．５　２０', [1.5, 20]],
] as const)('in %s, the list "%s" contains the numbers that users mean', ([language, text, numbers]) => {
  locale.current = language
  expect(readNumbers(text)).toEqual(numbers)
})
