import { expect, test } from 'vitest'
import dateIn, { areDates, orderIn } from './dateIn'

test.each([
  ['01.02.2025', '2025-02-01'],
  ['31.12.25', '2025-12-31'],
  ['1/2/2025', '2025-01-02'],
  ['31/12/2025', '2025-12-31'],
  ['2025/06/01', '2025-06-01'],
  ['20250601', '2025-06-01'],
  ['2009', '2009'],
  ['5 Mar 2021', '2021-03-05'],
  ['1.2.2025, 14:30', '2025-02-01T14:30:00.000'],
  ['2/1/2025 12:05 AM', '2025-02-01T00:05:00.000'],
  ['2025-02-01 14:30:00+01', '2025-02-01T14:30:00.000+01:00'],
  ['Fri, 05 Mar 2021 18:04:09 GMT', '2021-03-05T18:04:09.000Z'],
  ['1700000000000', '2023-11-14T22:13:20.000Z'],
  ...['30.02.2025', '00000000', 'ca 5', 'unter 10', '051', '12,5', '1.5', ''].map((text) => [
    text,
    undefined,
  ]),
])('%s is %s', (text, date) => {
  expect(dateIn(text!)).toBe(date)
})

test('one date tells the order of all, as long as none contradicts', () => {
  expect(orderIn(['1/2/2025', '31/12/2025'])).toBe('day')
  expect(orderIn(['1/2/2025', '12/31/2025'])).toBe('month')
  expect(orderIn(['1/2/2025'])).toBeUndefined()
  expect(orderIn(['31/12/2025', '12/31/2025'])).toBeUndefined()
  expect(dateIn('1/2/2025', 'day')).toBe('2025-02-01')
})

test.each([
  [['01.02.2025', '3.4.2025'], true],
  [['1/2/2025', '31/12/2025'], true],
  [['1/2/2025', '3/4/2025'], false],
  [['2025-02-01', 'soon'], false],
  [['2009', '2010'], false],
  [[], false],
])('%j are surely dates: %s', (cells, expected) => {
  expect(areDates(cells)).toBe(expected)
})
