import { expect, test } from 'vitest'
import toLocalNotation from './toLocalNotation'

test.each([
  ['1,234.50', '1.234,50'],
  ['1234.50', '1234,50'],
  ['-1500', '-1500'],
  ['12 - 15', '12 - 15'],
  ['2.468,92', '2.468,92'],
  ['More than 1,000', 'More than 1,000'],
  ['0070.5', '0070.5'],
  ['12345678901234567.8', '12345678901234567.8'],
])('the text %s from a service becomes %s in German', (text, expected) => {
  expect(toLocalNotation(text, { language: 'de' })).toBe(expected)
})
