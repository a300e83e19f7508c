import { expect, it } from 'vitest'
import numberUtils from './numberUtils'
import promiseList from './promiseList'

const { format, getDigits, getFixedNumbers, round } = numberUtils

it.each([
  [12.345, 2, 3],
  [-7, 1, 0],
  [1e-7, 1, 7],
  [1.5e21, 22, 0],
  [Number.NaN, 0, 0],
])('%s has %i digits before its point and %i after it', (value, integer, fractional) => {
  expect(getDigits(value)).toEqual({ integer, fractional })
})

it('finds the short numbers just below and above a value', () => {
  expect(getFixedNumbers(1.23, 2)).toEqual([1.22, 1.23])
  expect(getFixedNumbers(1.23, 1)).toEqual([1.2, 1.3])
})

it('rounds a series only as far as the neighbors of each value allow', () => {
  expect(round([1.23, 1.24])).toEqual([1.23, 1.24])
  expect(round([0.4, 250.3712, 1000.9])).toEqual([0, 250, 1000])
  expect(round([0.4, 250.3712, 1000.9], { strictBounds: true })).toEqual([1, 250, 1000])
  expect(round([5.5, 5.5])).toEqual([5.5, 5.5])
})

it('formats numbers without trailing zeros', () => {
  expect([5, 0.1, 1000, 1234.5].map((value) => format(value))).toEqual(['5', '0.1', '1,000', '1,234.5'])
  expect(format(100, { places: 0 })).toBe('100')
})

it('`promiseList` waits for all entries, and returns errors in their places', async () => {
  const error = new Error('gone')
  const outcomes: unknown[] = []
  const late = new Promise((resolve) => setTimeout(resolve, 5, 'late'))
  const list = [late, 5, Promise.reject(error)]
  expect(await promiseList(list, (outcome) => outcomes.push(outcome))).toEqual(['late', 5, error])
  expect(outcomes).toEqual([5, error, 'late'])
  expect(await promiseList({ a: 1, b: Promise.resolve(2) })).toEqual({ a: 1, b: 2 })
  expect([await promiseList([]), await promiseList(null)]).toEqual([[], undefined])
})
