import { expect, test } from 'vitest'
import readLocaleOptions from './readLocaleOptions'

test('unknown languages and time zones are replaced by English and UTC', () => {
  const defaults = { language: 'en', timeZone: 'UTC' }
  expect(readLocaleOptions({ language: 'nonsense!', timeZone: 'Nowhere' })).toEqual(defaults)
  expect(readLocaleOptions({ language: 5, timeZone: '' })).toEqual(defaults)
  const german = { language: 'de', timeZone: 'Europe/Berlin' }
  expect(readLocaleOptions(german)).toEqual(german)
})
