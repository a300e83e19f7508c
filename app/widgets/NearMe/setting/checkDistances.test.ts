import { expect, test } from 'vitest'
import checkDistances from './checkDistances'

/** Returns the content of a box with this text. */
const boxWith = (text: string) => ({
  value: Number.isFinite(Number.parseFloat(text)) ? Number(text) : undefined,
  isEmpty: !text,
})

test.each([
  ['20.4', '12.6', undefined],
  ['0', '5', 'maximumBufferValueGreaterThanZero'],
  ['0.4', '0.4', 'maximumBufferValueGreaterThanZero'],
  ['', '5', 'invalidMaximumValue'],
  ['-', '', 'bufferErrorString'],
  ['10', '12', 'defaultValueLessThanMax'],
  ['10', '0', 'defaultBufferValueGreaterThanZero'],
  ['10', '0.4', 'defaultBufferValueGreaterThanZero'],
  ['10', '', 'invalidDefaultValue'],
  ['10', '-', 'bufferErrorString'],
])('a maximum of "%s" and a default of "%s" lead to the message: %s', (maximum, defaultDistance, text) => {
  expect(checkDistances(boxWith(maximum), boxWith(defaultDistance))?.[0]).toBe(text)
})
